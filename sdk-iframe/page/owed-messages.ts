// The user's messages that nothing has come of yet. They are marked in the transcript, so that a
// page that takes over from a lost one can go on with them, or say that they were not handled.
import { addNotice, upsertNotice, userMessages } from './items.ts';
import { cutShortNoticeId } from './run/cut-short.ts';
import { editsExistingApp, type Job, markChanged, setState } from './state.ts';
import { t } from './texts/catalog.ts';
import type { UserMessage } from './transcript/store/messages.ts';

/** A run has begun, or the user has got an answer or a notice. */
export function settleMessages(messages: readonly UserMessage[] = []): void {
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
  const text = lost.map((message) => message.text).join('\n');
  if (editsExistingApp()) addNotice(t('chat.messageLost', { text }));
  else upsertNotice(cutShortNoticeId('creation'), t('chat.confirmInterrupted'));
}
