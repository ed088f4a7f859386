// Converts a stored message for display: its text, plus questions, plans and the user's answers.
import type { HistoryMessage } from '../interface.ts';
import { askedText } from '../tools/ask.ts';
import type { StoredMessage } from './session-log.ts';

/** Undefined if there is nothing to show. */
export function displayedMessage({ message, partial }: StoredMessage): HistoryMessage | undefined {
  const texts = message.content.flatMap((part) => {
    if (part.type === 'text') return part.text;
    if (part.type === 'tool-call') return askedText(part.toolName, part.input) ?? [];
    const isAnswer = part.type === 'tool-result' && part.toolName === 'ask_user';
    return isAnswer && part.output.type === 'text' ? part.output.value : [];
  });
  if (texts.length === 0) return undefined;
  const role = message.role === 'assistant' ? 'assistant' : 'user';
  const content = texts.map((text) => ({ type: 'text', text }));
  return { role, content, ...(partial && { partial }) };
}
