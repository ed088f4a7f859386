// A session's events, and the transcript that host and client both derive from them.
import type { LLMContentBlock } from '@kivostrell/kivoagent';

export type ContentBlock = LLMContentBlock;

export type ToolInvokeResult = { ok: true; data?: unknown } | { ok: false; error: string };

export interface ToolStep {
  id: string;
  name: string;
  status: 'running' | 'success' | 'error' | 'cancelled';
  summary?: string;
  elapsedMs?: number;
}

export interface ChatMessage {
  /** In a session: `user:` or `assistant:`, followed by the run id, or `start:` before a new conversation. */
  id: string;
  role: 'user' | 'assistant';
  content: string;
  timestamp: number;
  /** The other agent that wrote it. */
  sender?: string;
  /** What the user has pasted into it. */
  pastedTexts?: readonly string[];
  /** Of an assistant's message: how its run stands. */
  status?: 'running' | 'waiting-for-user' | 'done' | 'aborted' | 'error';
  error?: string;
  /** The engine's code for the error. */
  errorCode?: string;
  /** The engine's conversation holds the request, whatever came of it. */
  isReceived?: true;
  steps?: ToolStep[];
}

/** The start of a conversation belongs to no run: its id is new. */
export type RunEvent = { runId: string } & (
  | { type: 'conversation_started'; timestamp: number }
  | {
      /** A queued run also starts, once those before it have ended. */
      type: 'run_queued' | 'run_started';
      displayMessage: string;
      pastedTexts?: readonly string[];
      timestamp: number;
    }
  | { type: 'delta'; text: string }
  | { type: 'tool_call'; toolCallId: string; name: string }
  | {
      type: 'tool_result';
      toolCallId: string;
      isError: boolean;
      summary: string;
      elapsedMs: number;
    }
  | ({ type: 'task_ended' } & Pick<ToolStep, 'name' | 'status' | 'summary'>)
  | { type: 'confirmation_required' }
  /** Asks the client that registered the tool to run it. */
  | { type: 'tool_invoke'; invokeId: string; name: string; args: unknown }
  | { type: 'done'; isAborted: boolean }
  | { type: 'error'; message: string; code?: string }
);

export type AgentEvent = RunEvent & { sessionId: string; seq: number };

export interface SessionSnapshot {
  sessionId: string;
  /** The last event that the messages include. */
  seq: number;
  messages: readonly ChatMessage[];
}

const maxMessages = 200;

export const findAnswer = (messages: readonly ChatMessage[], runId: string) =>
  messages.findLast(({ id }) => id === `assistant:${runId}`);

const newAnswer = (runId: string, timestamp: number): ChatMessage => ({
  id: `assistant:${runId}`,
  role: 'assistant',
  content: '',
  timestamp,
  status: 'running',
});

/** The messages that were queued or being answered when the program ended get an end, too. */
export function endInterrupted(messages: readonly ChatMessage[], error: string): ChatMessage[] {
  const end = { status: 'error', error } as const;
  return messages.flatMap((message) => {
    if (isUnfinished(message)) return endAnswer(message, end);
    if (!isQueued(message, messages)) return message;
    return [message, endAnswer(newAnswer(runOf(message), message.timestamp), end)];
  });
}

const runOf = ({ id }: ChatMessage) => id.replace(/^user:/, '');
const isQueued = (message: ChatMessage, messages: readonly ChatMessage[]) =>
  message.id.startsWith('user:') && !findAnswer(messages, runOf(message));

export const isUnfinished = ({ status }: ChatMessage) =>
  status === 'running' || status === 'waiting-for-user';

export const isConversationStart = ({ id }: ChatMessage) => id.startsWith('start:');

export function applyRunEvent(
  messages: readonly ChatMessage[],
  event: RunEvent,
): readonly ChatMessage[] {
  const { runId } = event;
  if (event.type === 'conversation_started') {
    const { timestamp } = event;
    const start = { id: `start:${runId}`, role: 'assistant', content: '', timestamp } as const;
    return [...messages.slice(1 - maxMessages), start];
  }
  if (event.type === 'run_queued' || event.type === 'run_started') {
    const { displayMessage: content, pastedTexts = [], timestamp } = event;
    const pasted = pastedTexts.length > 0 && { pastedTexts };
    const question = { id: `user:${runId}`, role: 'user', content, timestamp, ...pasted } as const;
    const others = messages.filter(({ id }) => id !== question.id);
    if (event.type === 'run_queued') return [...others.slice(1 - maxMessages), question];
    // What still waits stays below the answer, also where messages are sorted by their time.
    const waiting = others.filter((message) => isQueued(message, others));
    const answered = others.filter((message) => !waiting.includes(message));
    const later = waiting.map((message) => ({ ...message, timestamp }));
    return [...answered, question, newAnswer(runId, timestamp), ...later].slice(-maxMessages);
  }
  const answer = findAnswer(messages, runId);
  return answer ? messages.with(messages.indexOf(answer), updateAnswer(answer, event)) : messages;
}

function updateAnswer(answer: ChatMessage, event: RunEvent): ChatMessage {
  const { steps = [] } = answer;
  switch (event.type) {
    case 'delta':
      return { ...answer, content: answer.content + event.text };
    case 'tool_call': {
      // Models may reuse a call id, so steps are numbered.
      const step: ToolStep = { id: `${steps.length}`, name: event.name, status: 'running' };
      return { ...answer, steps: [...steps, step] };
    }
    case 'tool_result': {
      const { isError, summary, elapsedMs } = event;
      const result = { status: isError ? 'error' : 'success', summary, elapsedMs } as const;
      return { ...answer, status: 'running', steps: endRunningStep(steps, result) };
    }
    case 'task_ended': {
      const { name, status, summary } = event;
      return { ...answer, steps: [...steps, { id: `${steps.length}`, name, status, summary }] };
    }
    case 'confirmation_required':
      return { ...answer, status: 'waiting-for-user' };
    case 'done':
      return endAnswer(answer, { status: event.isAborted ? 'aborted' : 'done' });
    case 'error':
      return endAnswer(answer, {
        status: 'error',
        error: event.message,
        ...(event.code && { errorCode: event.code }),
      });
    case 'conversation_started':
    case 'run_queued':
    case 'run_started':
    case 'tool_invoke':
      return answer;
  }
}

export function endAnswer(answer: ChatMessage, end: Partial<ChatMessage>): ChatMessage {
  return { ...answer, ...end, steps: endRunningStep(answer.steps ?? [], { status: 'cancelled' }) };
}

/** The engine calls tools one at a time. */
const endRunningStep = (steps: ToolStep[], end: Partial<ToolStep>) =>
  steps.map((step) => (step.status === 'running' ? { ...step, ...end } : step));
