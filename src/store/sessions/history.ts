// Converts a session's stored transcript into chat messages.
import { asProse, stripStreamingMarkers } from '../chat/hidden-markers.ts';
import type { ChatMessage } from '../chat/message.ts';
import { trimMarkdown } from '../chat/trim-markdown.ts';

export interface RawLLMMessage {
  role: string;
  content: unknown;
  /** An assistant's turn that was cut off by an abort or a stall. */
  partial?: boolean;
}

export function mapLLMMessagesToChatMessages(
  messages: readonly (RawLLMMessage | null | undefined)[],
  sessionId: string,
): ChatMessage[] {
  const mapped: ChatMessage[] = [];
  for (const message of messages) {
    if (message?.role !== 'user' && message?.role !== 'assistant') continue;
    const text = textOf(message.content);
    const content = reportMarkerOf(text) + trimMarkdown(stripStreamingMarkers(text));
    if (!content) continue;
    mapped.push({
      id: `hist-${sessionId}-${mapped.length}`,
      role: message.role,
      content: message.role === 'assistant' ? asProse(content) : content,
      timestamp: '',
      ...(message.role === 'assistant' &&
        message.partial === true && { badges: { partial: true } }),
    });
  }
  return mapped;
}

/** The chat shows a quality report by its summary, and recognises it by its marker. */
const reportMarkerOf = (text: string) =>
  /(?:^|\n)(<!--KIVO_FEEDBACK:[^>\n]*"user_report_[^>\n]*-->\n)/.exec(text)?.[1] ?? '';

/** Prepends the transcript's older messages to the chat. Undefined when there are none. */
export function withEarlierMessages(
  chat: readonly ChatMessage[],
  transcript: readonly ChatMessage[],
): ChatMessage[] | undefined {
  const asked = new Set(transcript.filter(isQuestion).map(({ content }) => content));
  const first = chat.findIndex((message) => isQuestion(message) && asked.has(message.content));
  const isSame = (message: ChatMessage) =>
    isQuestion(message) && message.content === chat[first]?.content;
  // The same question may occur several times, so match its occurrences from the end.
  const place = transcript.flatMap((message, index) => (isSame(message) ? [index] : []));
  const start = place.at(-chat.filter(isSame).length);
  return first >= 0 && start ? [...transcript.slice(0, start), ...chat.slice(first)] : undefined;
}

const isQuestion = ({ role }: ChatMessage) => role === 'user';

/** The answer to `question` if that is the last user message, else an empty string. */
export function lastAnswer(messages: readonly ChatMessage[], question: string): string {
  const asked = messages.findLastIndex(isQuestion);
  if (messages[asked]?.content !== question.trim()) return '';
  return messages
    .slice(asked + 1)
    .map(({ content }) => content)
    .join('\n\n');
}

function textOf(content: unknown): string {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return '';
  return content
    .filter((block) => block?.type === 'text' && typeof block.text === 'string')
    .map((block) => block.text as string)
    .join('\n\n');
}
