import { posix } from 'node:path';
import type { Message } from '../sessions/session-log.ts';
import type { EngineTool } from '../tools/tool.ts';
import type { KnownText } from './known-text.ts';
import { canHoldOrder, wordsOf } from './words.ts';

/** What the engine has added to a message: the time, summaries, memories. */
const notes = /<!--KIVOSTRELL_SYSTEM-->.*?(?:<!--\/KIVOSTRELL_SYSTEM-->|$)|<!--.*?(?:-->|$)/gs;
const onlyTime = /^<!--KIVOSTRELL_SYSTEM-->\nIt is [^\n]+\n<!--[^\n]+$/;

/** The file names that the shell has added. Others can have chosen them. */
const attachedFile = /^- (.+): \S*uploads[/\\].*$/gm;

/** Whether the user has answered a question with what the agent has offered, and not in their own words. */
function isOffered(answer: string, question: unknown): boolean {
  const { choices } = (question ?? {}) as { choices?: unknown };
  const plain = (text: unknown) => wordsOf(String(text).replace(notes, ' ')).join(' ');
  return Array.isArray(choices) && choices.some((choice) => plain(choice) === plain(answer));
}

interface Request {
  isFromOthers?: boolean;
  pastedTexts?: readonly string[];
  /** The input of `ask_user`, if the message answers it. */
  question?: unknown;
}

/** Tells a run what the new message says. */
export function recallRequest(
  given: string,
  known: KnownText,
  { isFromOthers = false, pastedTexts = [], question }: Request = {},
): void {
  for (const [, name = ''] of given.match(notes)?.join('\n').matchAll(attachedFile) ?? []) {
    known.read(canHoldOrder(name) ? 'outside' : 'files', name, { isComposed: true });
  }
  const text = given.replace(notes, ' ');
  if (isFromOthers) known.recall(text);
  else if (isOffered(text, question)) known.addAccepted(text);
  else known.addOwn(text, { pastedTexts });
  if (pastedTexts.length > 0) known.add('outside');
}

/** Tells a run what the conversation's earlier messages say. */
export function recallMessages(messages: readonly Message[], known: KnownText): void {
  for (const { role, content, providerOptions } of messages) {
    if (role !== 'user') continue;
    for (const part of content) {
      const given = part.type === 'text' ? part.text : '';
      const added = given.match(notes)?.join('\n') ?? '';
      const isImage = part.type === 'file';
      if (isImage || (added && !onlyTime.test(added))) {
        known.recall(added, { isComposed: true, isNote: !isImage });
      }
      const text = given.replace(notes, ' ');
      if (providerOptions?.kivoagent?.isFromOthers) known.recall(text);
      else known.addOwn(text, { isEarlier: true, pastedTexts: pastedInto(providerOptions) });
    }
  }
}

const pastedInto = (options: Message['providerOptions']) =>
  (options?.kivoagent?.pastedTexts ?? []) as string[];

/** Tells a run what a tool has answered. */
export function recallAnswer(
  answer: { content: string; isError?: boolean | undefined },
  tool: EngineTool | undefined,
  input: unknown,
  known: KnownText,
): void {
  // An error of a tool for public pages says nothing of the user's.
  if (tool?.wording === null || (answer.isError && tool?.wording?.isPublic)) return;
  const page = answer.isError ? undefined : tool?.pageOf?.(input, answer.content);
  // An error repeats what the agent has written.
  const wording = (!answer.isError && tool?.wording) || { isComposed: true };
  if (page) known.recallPage(answer.content, page);
  else known.recall(answer.content, { from: appOfFile(input), ...wording });
}

/** An app learns nothing from what its own files say. */
function appOfFile(input: unknown): string | undefined {
  const { path } = (input ?? {}) as { path?: unknown };
  // Windows takes both slashes.
  return /^apps\/([^/]+)\//.exec(posix.normalize(String(path).replaceAll('\\', '/')))?.[1];
}

/** Tells a run what the conversation's earlier tool calls have answered. */
export function recallAnswers(
  messages: readonly Message[],
  tools: ReadonlyMap<string, EngineTool>,
  known: KnownText,
): void {
  const inputs = new Map<string, unknown>();
  for (const { content, providerOptions } of messages) {
    const pastedTexts = pastedInto(providerOptions);
    for (const part of content) {
      if (part.type === 'tool-call') inputs.set(part.toolCallId, part.input);
      if (part.type !== 'tool-result' || !('value' in part.output)) continue;
      const { toolCallId, toolName, output } = part;
      const answer = { content: String(output.value), isError: output.type === 'error-text' };
      const input = inputs.get(toolCallId);
      if (toolName !== 'ask_user') recallAnswer(answer, tools.get(toolName), input, known);
      else if (isOffered(answer.content, input)) known.addAccepted(answer.content);
      else known.addOwn(answer.content, { isEarlier: true, pastedTexts });
    }
  }
}
