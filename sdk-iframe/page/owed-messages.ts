// The user's messages that nothing has come of yet. They are marked in the transcript, so that a
// page that takes over from a lost one can go on with them, or say that they were not handled.
import { removeElementTags } from '../../contracts/element-tags.ts';
import { upsertNotice, userMessages } from './items.ts';
import { cutShortNoticeId } from './run/cut-short.ts';
import {
  editsExistingApp,
  getState,
  type Job,
  markChanged,
  type Run,
  setState,
  transcript,
} from './state.ts';
import { t } from './texts/catalog.ts';
import { messageId, type UserMessage } from './transcript/store/messages.ts';

const queueNoticePrefix = 'run-queue-';
/** The notice that says what becomes of them. */
export const queueNoticeId = ({ id }: Run) => `${queueNoticePrefix}${id}`;

/** A run has begun, or the user has got an answer or a notice. */
export function settleMessages(messages: readonly UserMessage[] = []): void {
  keepQueuedMessagesLast();
  for (const message of messages) delete message.pendingPrompt;
  markChanged();
}

/** The job waits in the queue, in the words that the agent will get. */
export function keepForLater({ prompt, messages = [] }: Job): void {
  const [first, ...others] = messages;
  if (first) first.pendingPrompt = prompt;
  settleMessages(others);
}

export const owedMessages = (): UserMessage[] =>
  userMessages().filter(({ pendingPrompt }) => pendingPrompt !== undefined);

/**
 * In the order of the queue. Otherwise the result of the request before them would read as the answer
 * to them.
 */
export function keepQueuedMessagesLast(): void {
  const items = transcript.getMessages();
  const queued = getState().followUps.flatMap(({ messages = [] }) => messages);
  const waiting = [
    ...queued.flatMap(({ id }) => items.filter((item) => item.id === id)),
    ...items.filter(({ id }) => id.startsWith(queueNoticePrefix)),
  ];
  if (waiting.every((item, index) => item === items[items.length - waiting.length + index])) return;
  const others = items.filter((item) => !waiting.includes(item));
  items.splice(0, items.length, ...others, ...waiting);
}

/** After a reload, what waited for the run that is followed again comes after it. */
export function queueOwedMessages(): void {
  const followUps = owedMessages().map((message) => ({
    id: message.id,
    prompt: message.pendingPrompt ?? message.text,
    localPaths: message.localPaths ?? [],
    messages: [message],
  }));
  setState({ followUps });
}

/** Without such a run nothing starts by itself: the user may come back days later. */
export function reportLostMessages(): void {
  const lost = owedMessages();
  if (lost.length === 0) return;
  settleMessages(lost);
  const text = lost.map((message) => removeElementTags(message.text).trim()).join('\n');
  const notice = t('chat.messageLost', { text });
  // The model learns it, too: the user may ask whether it worked.
  if (editsExistingApp()) upsertNotice(messageId('lost'), notice, 'info', notice);
  else upsertNotice(cutShortNoticeId('creation'), t('chat.confirmInterrupted'));
}
