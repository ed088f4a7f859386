// The main chat has one card for each bus message to or from it.
import type { A2AMessageEnvelope } from '../../../contracts/a2a/records.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { asProse } from '../../store/chat/hidden-markers.ts';
import {
  type A2ASource,
  type A2AStatus,
  type ChatMessage,
  MAIN_CHAT_BUCKET,
} from '../../store/chat/message.ts';
import { changeLeftChats, useSessionStore } from '../../store/sessions/session-store.ts';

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
  const isOutgoing = to.kind !== 'main';
  return { ...app, channelId, correlationId, messageId: id, status, isOutgoing };
}

interface CardOptions {
  /** The current time by default. */
  timestamp?: string | undefined;
  /** The conversation to which the card belongs. By default the one that is open gets it. */
  sessionId?: string | undefined;
}

/** Adds the card or updates it in place, also if the user has left its conversation. */
export function writeCard(
  a2aSource: A2ASource,
  text: string,
  { timestamp, sessionId }: CardOptions = {},
): void {
  const card = { role: 'assistant', content: asProse(text), a2aSource } as const;
  const isSame = (message: ChatMessage) => message.a2aSource?.messageId === a2aSource.messageId;
  const { activeSessionId } = useSessionStore.getState();
  if (sessionId === undefined || sessionId === activeSessionId || listCards().some(isSame)) {
    useChatStore
      .getState()
      .addA2ACompletionMessage(MAIN_CHAT_BUCKET, { ...card, ...(timestamp && { timestamp }) });
  }
  changeLeftChats((message) => (isSame(message) ? { ...message, ...card } : message));
}
