// Keeps a long conversation within the working context by summarizing its older messages.
import type { Message } from '../sessions/session-log.ts';

/** Above this share of the working context the session is compacted. */
export const compactAt = 0.75;
/** The share of the working context that is kept verbatim. */
const keptShare = 0.2;
/** What the newest tool results, which are always kept, may take of it. */
const resultShare = 0.4;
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
  const kept = withFittingResults(messages.slice(start), maxContextTokens * resultShare);
  return { older: messages.slice(0, start), kept };
}

/** Files that were read together can fill the context, and then no later call could succeed. */
function withFittingResults(messages: Message[], maxTokens: number): Message[] {
  let fitting = messages;
  for (
    let length = maxTokens * 4;
    estimateTokens(fitting) > maxTokens && length > 500;
    length /= 2
  ) {
    fitting = messages.map((message) =>
      message.role === 'tool'
        ? { ...message, content: message.content.map((part) => cutResult(part, length)) }
        : message,
    );
  }
  return fitting;
}

type ToolPart = Extract<Message, { role: 'tool' }>['content'][number];

function cutResult(part: ToolPart, length: number): ToolPart {
  if (part.type !== 'tool-result' || part.output.type !== 'text') return part;
  const { value } = part.output;
  if (value.length <= length) return part;
  const note = '… cut here: there was no room for more. Read the rest in smaller parts.';
  return { ...part, output: { ...part.output, value: `${value.slice(0, length)}\n${note}` } };
}

export const summaryRequest = `Write down what has to be known to go on with this conversation without having read it: what the user wants and has decided, what was done and to which files, what was found out, what is still open. Take over what still holds of earlier notes. Keep names, paths and numbers exact, and give the date for words such as “tomorrow”. Write in the user's language, at most 800 words, nothing but the notes. Where results are being collected, all of them so far come on top of that, one by one, and how far the work has come.`;

const summaryTitle = 'What was said before, in short:';

/** Only the log still has what the notes leave out, such as the names that files had before. */
export function summaryMessage(summary: string, log: string): Message {
  const place = log && `\n\nEvery message in full, one a line: ${log}`;
  return {
    role: 'user',
    content: [{ type: 'text', text: systemNote(`${summaryTitle}\n${summary}${place}`) }],
  };
}

/**
 * The conversation as plain text. To make it fit, the longest parts are shortened, and what the user has
 * written and the notes of an earlier summary only if that isn't enough.
 */
export function transcriptOf(messages: readonly Message[], maxTokens = Infinity): string {
  const lines = messages.flatMap(linesOf);
  let maxPartLength = maxTokens * 4;
  let maxKeptLength = maxPartLength / 2;
  for (;;) {
    const text = lines
      .map(
        ({ title, text, isKept }) => title + shorten(text, isKept ? maxKeptLength : maxPartLength),
      )
      .join('\n');
    if (tokensOfText(text) <= maxTokens) return text;
    if (maxKeptLength < 50) return text.slice(-maxTokens);
    if (maxPartLength > 50) maxPartLength /= 2;
    else maxKeptLength /= 2;
  }
}

function linesOf({ role, content }: Message) {
  return content.flatMap((part) => {
    const line = (title: string, text: string, isKept = false) => [{ title, text, isKept }];
    if (part.type === 'tool-call')
      return line(`call ${part.toolName}: `, JSON.stringify(part.input));
    if (part.type === 'tool-result') return line('result: ', JSON.stringify(part.output));
    if (part.type === 'file') return line(`${role}: `, '(an image)');
    if (part.type !== 'text' || isShared(part)) return [];
    const isKept = role === 'user' && (!isNote(part.text) || part.text.includes(summaryTitle));
    return line(`${role}: `, part.text, isKept);
  });
}

/** Leaves out the middle. */
function shorten(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text;
  const half = Math.floor(maxLength / 2);
  return `${text.slice(0, half)} … ${text.slice(-half)}`;
}

/**
 * What stays word for word of the messages that a summary replaces: the instructions with which many
 * conversations begin, and what the agent is still working on, which is the latest request with the
 * remarks since.
 */
export function keptWords(older: readonly Message[], kept: readonly Message[], maxLength: number) {
  const shared = older.filter(isOfUser).flatMap(({ content }) => content.filter(isShared));
  const open = openRequests([...older, ...kept]).filter((request) => older.includes(request));
  const requests = open.map((request) => ({
    ...request,
    content: request.content
      .filter((part) => !isShared(part))
      .map((part) =>
        part.type === 'text'
          ? { ...part, text: shorten(part.text, maxLength / open.length) }
          : part,
      ),
  }));
  const instructions: UserMessage = { role: 'user', content: shared };
  return shared.length > 0 ? [instructions, ...requests] : requests;
}

function openRequests(messages: readonly Message[]): UserMessage[] {
  const requests: UserMessage[] = [];
  for (const message of messages.toReversed()) {
    if (isRequest(message)) requests.unshift(message);
    else if (requests.length > 0 && isAnswer(message)) break;
  }
  return requests;
}

type UserMessage = Extract<Message, { role: 'user' }>;
const isOfUser = (message: Message): message is UserMessage => message.role === 'user';
const isRequest = (message: Message): message is UserMessage =>
  isOfUser(message) && message.content.some((part) => part.type === 'text' && !isNote(part.text));

const isNote = (text: string) => text.startsWith('<!--');
const isShared = (part: { providerOptions?: unknown }) => part.providerOptions !== undefined;

const isAnswer = ({ role, content }: Message) =>
  role === 'assistant' && !content.some(({ type }) => type === 'tool-call');

/**
 * Wraps text that the engine adds to a message; the chat hides it. It also quotes apps, which must not
 * be able to end the note and go on in the user's name.
 */
export const systemNote = (text: string) =>
  `<!--KIVOSTRELL_SYSTEM-->\n${text.replaceAll('<!--/KIVOSTRELL_SYSTEM', '<!-- /KIVOSTRELL_SYSTEM')}\n<!--/KIVOSTRELL_SYSTEM-->\n`;
