// Text that a model service refuses would fail every later request, too, so that model no longer gets
// it. A message is marked in the transcript.
import { getState, transcript } from './state.ts';
import type { TranscriptMessage, UserMessage } from './transcript/store/messages.ts';

function currentModel(): string {
  const { baseUrl, model } = getState().config.route;
  return JSON.stringify([baseUrl, model]);
}

const messagesOfUser = (): UserMessage[] =>
  transcript.getMessages().filter((item) => item.type === 'user_message');

/** For the message whose run was refused. Those behind it still wait in the queue. */
export function markRefusedMessage(): void {
  const last = messagesOfUser().findLast(({ pendingPrompt }) => pendingPrompt === undefined);
  if (last) last.refusedBy = currentModel();
}

/** If two messages in a row are refused, something before them is at fault. */
export function acceptedItems(): TranscriptMessage[] {
  const model = currentModel();
  const isRefused = (item?: TranscriptMessage) =>
    item?.type === 'user_message' && item.refusedBy === model;
  const messages = messagesOfUser();
  const second = messages.findLast(
    (message, index) => isRefused(message) && isRefused(messages[index - 1]),
  );
  const items = transcript.getMessages();
  return items.slice(second ? items.indexOf(second) + 1 : 0).filter((item) => !isRefused(item));
}
