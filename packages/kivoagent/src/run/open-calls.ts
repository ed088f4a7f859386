// Tool calls without a result: those waiting for the user, and those left by an aborted run.
// Providers reject a conversation that contains one.
import type { Message } from '../sessions/session-log.ts';

interface OpenCall {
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

interface ActionResponse {
  /** The id of the gate being answered. */
  id: string;
  answer: Record<string, unknown>;
}

/** Parses the marker that the shell sends when the user answers a card or gate. */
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

/** The user's answer as a tool result for the model. */
export function describeAnswer({ answer }: ActionResponse): string {
  const { decision } = answer;
  if (decision === 'approve') return 'The user has approved the plan. Carry it out.';
  if (decision === 'reject') return 'The user has rejected the plan. Change nothing.';
  if (decision === 'edit') return 'The user wants changes to the plan. Ask which.';
  const values = Object.values(answer);
  return typeof values[0] === 'string' && values.length === 1 ? values[0] : JSON.stringify(answer);
}
