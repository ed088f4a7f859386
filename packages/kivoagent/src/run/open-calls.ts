// Tool calls without a result: those that wait for the user's answer, and those that a stopped run
// left behind. No provider takes a conversation that holds one.
import type { Message } from '../sessions/session-log.ts';

export interface OpenCall {
  toolCallId: string;
  toolName: string;
  input: unknown;
}

export function openCallsOf(messages: Message[]): OpenCall[] {
  const open = new Map<string, OpenCall>();
  for (const message of messages) {
    for (const part of message.content) {
      if (part.type === 'tool-call') open.set(part.toolCallId, part);
      if (part.type === 'tool-result') open.delete(part.toolCallId);
    }
  }
  return [...open.values()].map(({ toolCallId, toolName, input }) => {
    return { toolCallId, toolName, input };
  });
}

export const resultMessage = (
  results: { call: OpenCall; content: string; isError?: boolean | undefined }[],
): Message => ({
  role: 'tool',
  content: results.map(({ call, content, isError }) => ({
    type: 'tool-result',
    toolCallId: call.toolCallId,
    toolName: call.toolName,
    output: { type: isError ? 'error-text' : 'text', value: content },
  })),
});

export interface ActionResponse {
  /** Of the gate that is answered. */
  id: string;
  answer: Record<string, unknown>;
}

/** What a card or gate of the shell sends in place of a message. */
export function parseActionResponse(message: unknown): ActionResponse | undefined {
  if (typeof message !== 'string') return undefined;
  const payload = /^\s*<!--KIVO_ACTION_RESPONSE:(.*)-->\s*$/s.exec(message)?.[1];
  if (!payload) return undefined;
  try {
    const { inputId, planId, permissionId, ...answer } = JSON.parse(payload);
    const id = inputId ?? planId ?? permissionId;
    return typeof id === 'string' ? { id, answer } : undefined;
  } catch {
    return undefined;
  }
}

/** The answer as the model reads it. */
export function describeAnswer({ answer }: ActionResponse): string {
  const { decision } = answer;
  if (decision === 'approve') return 'The user has approved the plan. Carry it out.';
  if (decision === 'reject') return 'The user has rejected the plan. Change nothing.';
  if (decision === 'edit') return 'The user wants changes to the plan. Ask which.';
  const values = Object.values(answer);
  return typeof values[0] === 'string' && values.length === 1 ? values[0] : JSON.stringify(answer);
}
