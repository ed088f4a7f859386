// Text that a provider refuses would fail every later request of the conversation, too. So the
// messages that hold it are marked, and that model no longer gets what they say.
import type { ModelRoute } from '../interface.ts';
import type { Message } from '../sessions/session-log.ts';
import { authorOf } from './reasoning.ts';

const omitted = { type: 'text' as const, text: '(left out: the model service refuses this text)' };

export function markRefused(messages: Message[], indexes: Set<number>, route: ModelRoute) {
  const refusedBy = authorOf(route);
  return messages.map((message, index): Message => {
    if (!indexes.has(index)) return message;
    const { providerOptions } = message;
    const kivoagent = { ...providerOptions?.kivoagent, refusedBy };
    return { ...message, providerOptions: { ...providerOptions, kivoagent } };
  });
}

export function withoutRefusedText(messages: Message[], route: ModelRoute): Message[] {
  const reader = authorOf(route);
  return messages.map((message) =>
    message.providerOptions?.kivoagent?.refusedBy === reader ? emptied(message) : message,
  );
}

/** Keeps the calls and their results, which providers require in pairs. */
function emptied(message: Message): Message {
  if (message.role === 'user') return { ...message, content: [omitted] };
  if (message.role === 'tool') {
    const output = { type: 'text' as const, value: omitted.text };
    const content = message.content.map((part) =>
      part.type === 'tool-result' ? { ...part, output } : part,
    );
    return { ...message, content };
  }
  const calls = message.content.flatMap((part) =>
    part.type === 'tool-call' ? { ...part, input: {} } : [],
  );
  return { ...message, content: calls.length > 0 ? calls : [omitted] };
}

/** The user's latest text. */
export const lastRequestIn = (messages: Message[]): number =>
  messages.findLastIndex(
    ({ role, content }) => role === 'user' && content.some(({ type }) => type === 'text'),
  );

/** The messages that may hold the refused text, the likeliest first: what tools have just read. */
export function findSuspects(messages: Message[]): Set<number>[] {
  const answerAt = messages.findLastIndex(({ role }) => role === 'assistant');
  const requestAt = lastRequestIn(messages);
  const indexesOf = (isSuspect: (message: Message, index: number) => boolean) =>
    new Set(messages.flatMap((message, index) => (isSuspect(message, index) ? index : [])));
  const suspects = [
    indexesOf(({ role }, index) => role === 'tool' && index > answerAt),
    indexesOf(({ role }) => role === 'tool'),
    indexesOf((_message, index) => index !== requestAt),
  ];
  return suspects.filter(({ size }, index) => size > (suspects[index - 1]?.size ?? 0));
}
