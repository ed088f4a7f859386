// What the owner of a bot does from the phone with a button's counterpart at the desktop: stop a job, begin
// a new conversation, and allow what the agent needs a yes for.
import type { RunRequest } from '@kivostrell/kivoagent';
import type { Interruption } from '@kivostrell/kivoagent/events';
import { replaceInvisible } from '@kivostrell/node-kit/invisible-text';
import { isConsent } from './consent.ts';

type Ask = NonNullable<RunRequest['askAtDesktop']>;

/** Phones in German write "Stopp". Who knows "/new" may write "/stop". */
const stop = /^\s*\/?(?:stopp?|cancel|停|停止|停下|停一下|取消)[\s.!。！]*$/iu;
const newConversation = /^\s*\/new\s*$/i;
/** These allow at once. Any other reply is judged by the model. */
const yes =
  /^\s*(?:yes|yes,? please|ok|okay|好|好的|可以|是|是的|允许|同意|👍)[\s.!。！👍👌🙏\p{Emoji_Modifier}]*$/iu;

/** By chat: the messages that are not answered yet. */
const openMessages = new Map<string, Set<AbortController>>();

/** What the last answer in each chat has asked. Whatever the user writes next takes it back. */
const openQuestions = new Map<string, string>();

/** What the user has written below a question. */
interface Reply {
  question: string;
  words: string;
}

export interface OpenMessage {
  /** Aborts when the user says "stop". */
  signal: AbortSignal;
  /** Set if the message may do what a button does at the desktop. */
  command?: 'begin-anew' | Reply | undefined;
  /** Called when its answer was sent, or none will come. */
  close(): void;
}

/**
 * Takes a message when it arrives: a "stop" may follow before its run begins. One that only says "stop"
 * ends the chat's open messages, needs no answer, and returns undefined. `ownWords` is what its sender has
 * written, without anything that the program adds for the agent: nothing, for a scheduled task.
 */
export function openMessage(sessionId: string, ownWords: string): OpenMessage | undefined {
  const messages = openMessages.get(sessionId) ?? new Set();
  // Its writer could see the last question only if all earlier messages were answered.
  const question = messages.size === 0 ? openQuestions.get(sessionId) : undefined;
  const reply = ownWords && question ? { question, words: ownWords } : undefined;
  // A message that is stopped before its run, or that begins anew, takes it back as well.
  if (ownWords) openQuestions.delete(sessionId);
  if (messages.size > 0 && stop.test(ownWords)) {
    for (const message of messages) message.abort('user' satisfies Interruption);
    return undefined;
  }
  const message = new AbortController();
  openMessages.set(sessionId, messages.add(message));
  return {
    signal: message.signal,
    command: beginsAnew(ownWords) ? 'begin-anew' : reply,
    close() {
      if (messages.delete(message) && messages.size === 0) openMessages.delete(sessionId);
    },
  };
}

export const beginsAnew = (ownWords: string): boolean => newConversation.test(ownWords);

export type ImRunRequest = RunRequest & Pick<OpenMessage, 'command'>;

/**
 * Asks the owner in their own chat, where they are. The run goes on without; its answer ends with the first
 * question, and a reply that agrees then allows the same thing once, word for word.
 *
 * A message that was sent before the question, or a scheduled task, takes nothing back: its answer ends with
 * the same question, unless it has one of its own.
 */
export function askInChat({ sessionId = '', command, heldText = [], signal }: ImRunRequest) {
  let reply = typeof command === 'object' ? command : undefined;
  // A new conversation knows nothing of it.
  if (command === 'begin-anew') openQuestions.delete(sessionId);
  let question: string | undefined;
  const ask: Ask = async ({ title, description }) => {
    const asked = `${title}\n\n${replaceInvisible(description)}`;
    if (asked === reply?.question) {
      const { words } = reply;
      reply = undefined;
      if (yes.test(words)) return true;
      // Forwarded messages are not the user's words.
      if (heldText.length === 0 && (await isConsent(words, signal))) return true;
    }
    question ??= asked;
    return undefined;
  };
  /** For the answer, in which the user sees it. A run that is cut off has none, so nothing stays open. */
  const openQuestion = (isCutOff: boolean) => {
    if (isCutOff) openQuestions.delete(sessionId);
    else if (question) openQuestions.set(sessionId, question);
    return openQuestions.get(sessionId);
  };
  return { ask, openQuestion };
}
