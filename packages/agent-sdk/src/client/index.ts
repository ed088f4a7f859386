export type { SendOptions } from '../host/requests.ts';
export {
  type AgentEvent,
  type ChatMessage,
  type ContentBlock,
  isConversationStart,
  isUnfinished,
  type ToolInvokeResult,
  type ToolStep,
} from '../transcript.ts';
export { AgentSession } from './agent-session.ts';
export { getTransport } from './page-transport.ts';
