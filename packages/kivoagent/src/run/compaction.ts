// Keeps a long conversation within the working context by summarizing its older messages.
import type { Message } from '../sessions/session-log.ts';

/** Above this share of the working context the session is compacted. */
export const compactAt = 0.75;
/** The share of the working context that is kept verbatim. */
const keptShare = 0.2;
export const tokensOfImage = 1_500;
/** A shorter conversation costs less than its summary would. */
export const minTokensToSummarize = 2_000;

/** A rough estimate: four Latin characters or one CJK character per token. */
export function estimateTokens(messages: readonly Message[]): number {
  let tokens = 0;
  for (const message of messages) {
    for (const part of message.content) {
      if (part.type === 'file') tokens += tokensOfImage;
      else tokens += tokensOfText('text' in part ? part.text : JSON.stringify(part));
    }
  }
  return Math.ceil(tokens);
}

export function tokensOfText(text: string): number {
  let wide = 0;
  for (let at = 0; at < text.length; at++) if (text.charCodeAt(at) > 0x2e7f) wide += 1;
  return (text.length - wide) / 4 + wide;
}

/**
 * Splits the messages into those to summarize and those to keep. A tool result stays with its call.
 */
export function splitForSummary(messages: Message[], maxContextTokens: number) {
  let start = messages.length;
  for (let tokens = 0; start > 0; start--) {
    const message = messages[start - 1] as Message;
    tokens += estimateTokens([message]);
    if (tokens > maxContextTokens * keptShare) break;
  }
  while (start < messages.length && messages[start]?.role === 'tool') start += 1;
  // Always keep the last message and the tool results that follow it.
  start = Math.min(
    start,
    Math.max(
      0,
      messages.findLastIndex(({ role }) => role !== 'tool'),
    ),
  );
  return { older: messages.slice(0, start), kept: messages.slice(start) };
}

export const summaryRequest = `Write down what has to be known to go on with this conversation without having read it: what the user wants and has decided, what was done and to which files, what was found out, what is still open. Keep names, paths and numbers exact. Write in the user's language, at most 800 words, nothing but the notes.`;

/** The conversation as plain text, with long parts truncated. */
export function transcriptOf(messages: Message[], maxPartLength: number): string {
  const cut = (text: string) =>
    text.length > maxPartLength ? `${text.slice(0, maxPartLength)} …` : text;
  const lines = messages.flatMap((message) =>
    message.content.map((part) => {
      if (part.type === 'text') return `${message.role}: ${cut(part.text)}`;
      if (part.type === 'tool-call')
        return `call ${part.toolName}: ${cut(JSON.stringify(part.input))}`;
      if (part.type === 'tool-result') return `result: ${cut(JSON.stringify(part.output))}`;
      return part.type === 'file' ? `${message.role}: (an image)` : '';
    }),
  );
  return lines.filter(Boolean).join('\n');
}

export const summaryMessage = (summary: string): Message => ({
  role: 'user',
  content: [{ type: 'text', text: systemNote(`What was said before, in short:\n${summary}`) }],
});

/**
 * Wraps text that the engine adds to a message; the chat hides it. It also quotes apps, which must not
 * be able to end the note and go on in the user's name.
 */
export const systemNote = (text: string) =>
  `<!--KIVOSTRELL_SYSTEM-->\n${text.replaceAll('<!--/KIVOSTRELL_SYSTEM', '<!-- /KIVOSTRELL_SYSTEM')}\n<!--/KIVOSTRELL_SYSTEM-->\n`;
