// Small reads and edits of the transcript that several modules need.
import type { TranscriptTurn } from '../../contracts/authoring/run-request.ts';
import { listOf, recordOf, textOf } from '../../contracts/records.ts';
import { acceptedItems } from './refused-messages.ts';
import { getState, markChanged, transcript } from './state.ts';
import { t } from './texts/catalog.ts';
import {
  type Card,
  type Fields,
  messageId,
  type SystemSeverity,
  type TranscriptMessage,
  type UserMessage,
} from './transcript/store/messages.ts';

const maxContextTurns = 12;

export const cardsOf = (cardType: string): Card[] =>
  transcript
    .getMessages()
    .filter((item): item is Card => item.type === 'card' && item.cardType === cardType);

export const userMessages = (): UserMessage[] =>
  transcript.getMessages().filter((item) => item.type === 'user_message');

export const userTexts = (): string[] => userMessages().flatMap(({ text }) => text.trim() || []);

/** Whether it is a message that waits for the end of the run. */
export const isQueued = ({ id }: TranscriptMessage): boolean =>
  getState().followUps.some(({ messages }) => messages?.some((message) => message.id === id));

/** Everything after the user's last message, leaving out those that still wait for their turn. */
export function currentTurn(): TranscriptMessage[] {
  const items = transcript.getMessages().filter((item) => !isQueued(item));
  return items.slice(items.findLastIndex(({ type }) => type === 'user_message') + 1);
}

/** Without a replacement, the item is removed. */
export function replaceItem(id: string, ...replacement: TranscriptMessage[]): void {
  const items = transcript.getMessages();
  const index = items.findLastIndex((item) => item.id === id);
  if (index < 0) return;
  items.splice(index, 1, ...replacement);
  markChanged();
}

export function addItem(item: TranscriptMessage): void {
  transcript.getMessages().push(item);
  markChanged();
}

export function addNotice(text: string, severity: SystemSeverity = 'info'): void {
  transcript.addSystemMessage(text, severity);
  markChanged();
}

/** A notice that stands once in the transcript, however often it is written. */
export function upsertNotice(
  id: string,
  text: string,
  severity: SystemSeverity = 'info',
  reason?: string,
): void {
  replaceItem(id);
  addItem({ type: 'system', id, text, severity, defaultVisible: true, ...(reason && { reason }) });
}

export function addDiscardNotice(): void {
  const text = t('chat.discarded');
  const id = messageId('discarded');
  addItem({ type: 'system', id, text, severity: 'info', defaultVisible: true, isForAgent: true });
}

export function addChatReply(text: string, cardKey = `local-chat-${Date.now()}`): void {
  transcript.addCard('chat', { text }, { source: 'client_decision', cardKey });
  markChanged();
}

/** The end of the conversation, for a model request. */
export const getRecentConversationContext = (): TranscriptTurn[] =>
  acceptedItems().flatMap(turnsOf).slice(-maxContextTurns);

/** The agent's question card in words. */
export const describeQuestion = ({ title, rationale, options }: Fields): string =>
  [title, rationale, ...listOf(options).map((option) => `- ${textOf(recordOf(option).label)}`)]
    .map(textOf)
    .filter(Boolean)
    .join('\n');

/** Cards speak too: "fix it" may refer to a chat answer, and "the second one" to a question. */
function spokenTextOf({ cardType, source, payload }: Card): string {
  if (cardType === 'chat') return textOf(payload.text);
  return cardType === 'ask' && source === 'llm' ? describeQuestion(payload) : '';
}

function turnsOf(item: TranscriptMessage): TranscriptTurn[] {
  const spoken = item.type === 'card' ? spokenTextOf(item) : 'text' in item ? item.text : '';
  const text = spoken.trim();
  if (!text) return [];
  switch (item.type) {
    case 'user_message':
      return [{ role: 'user', text: text.slice(0, 2000) }];
    case 'system':
      if (item.reason) return [{ role: 'assistant', text: item.reason }];
      return item.isForAgent ? [{ role: 'user', text }] : [];
    case 'choice_tag': {
      const label = item.label.trim() || t('transcript.chosen');
      const choice = { role: 'user', text: `${label}：${text}`.slice(0, 1000) } as const;
      return item.question ? [{ role: 'assistant', text: item.question }, choice] : [choice];
    }
    case 'assistant_text':
    case 'card':
      return [{ role: 'assistant', text: text.slice(0, 2400) }];
    default:
      return [];
  }
}
