// What the chat page posts to the window that frames it.
import type { PromptAttachment } from '../../../store/authoring/create-session.ts';

export type Handoff = { prompt: string; attachments: PromptAttachment[] } & (
  | { type: 'kivostrell:main-chat-create-app'; request: string }
  | { type: 'kivostrell:main-chat-authoring-followup'; appId: string }
);

export type ChatPageMessage =
  | Handoff
  | { type: 'kivostrell:chat-iframe-ready'; appId: string; hasKivoAgentIpc: boolean }
  | { type: 'kivostrell:chat-navigate'; action: string; target: string | null };

export const isInsideIframeWindow = () => globalThis.parent !== globalThis.self;

export const postToHost = (message: ChatPageMessage) =>
  parent.postMessage(message, location.origin);
