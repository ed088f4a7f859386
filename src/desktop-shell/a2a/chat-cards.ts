// The main chat has one card for each bus message to or from it.
import type { A2AMessageEnvelope } from '../../../contracts/a2a/records.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { asProse } from '../../store/chat/hidden-markers.ts';
import { type A2ASource, type A2AStatus, MAIN_CHAT_BUCKET } from '../../store/chat/message.ts';
import { changeLeftChats } from '../../store/sessions/session-store.ts';

type CardIds = Pick<A2AMessageEnvelope, 'id' | 'channelId' | 'correlationId' | 'from' | 'to'>;

export const listCards = () =>
  useChatStore
    .getState()
    .getMessages(MAIN_CHAT_BUCKET)
    .filter(({ a2aSource }) => a2aSource);

export function sourceOf(envelope: CardIds, status: A2AStatus): A2ASource {
  const { id, channelId, correlationId, from, to } = envelope;
  const { appId, displayName } = to.kind === 'main' ? from : to;
  const app = appId && { appId, appName: displayName };
  return { ...app, channelId, correlationId, messageId: id, status };
}

/** Adds the card or updates it in place. Without `timestamp` it gets the current time. */
export function writeCard(a2aSource: A2ASource, text: string, timestamp?: string): void {
  const card = { role: 'assistant', content: asProse(text), a2aSource } as const;
  useChatStore
    .getState()
    .addA2ACompletionMessage(MAIN_CHAT_BUCKET, { ...card, ...(timestamp && { timestamp }) });
  // The user may have left the conversation in which the task began.
  changeLeftChats((message) =>
    message.a2aSource?.messageId === a2aSource.messageId ? { ...message, ...card } : message,
  );
}
