// Converts a chat's messages to list rows. A long text becomes several rows, so that only its
// visible part is rendered.
import type { ChatActivity } from '@kivostrell/ui/narrative';
import type { ChatMessage } from '../../../store/chat/message.ts';
import { type CardMarker, readCard } from '../cards.ts';
import {
  KIVOAGENT_KEY_MARKER,
  shouldRenderKivoAgentWelcome,
  shouldSuppressAssistantChatMessage,
} from '../chat-onboarding.ts';
import { isCoveredByAppCard } from '../text/done-summary.ts';
import { MessageText, type TextSegment } from '../text/message-text.ts';
import { summarizeReport } from '../text/report-summary.ts';
import { readFileMarker, splitGluedFileMarker } from './file-marker.ts';

export interface MessageRow {
  kind: 'message';
  key: string;
  message: ChatMessage;
  card?: CardMarker;
  segment?: TextSegment;
  /** The agent's steps, except the one shown in the status row. */
  steps: ChatActivity[];
  /** The first and last rows of a message also render its header and footer. */
  isFirst: boolean;
  isLast: boolean;
  showTimestamp: boolean;
  isGrouped: boolean;
}

export type ListRow =
  | MessageRow
  | { kind: 'welcome' | 'key-button' | 'status'; key: string }
  | { kind: 'file'; key: string; filePath: string; fileName: string };

interface Item {
  message: ChatMessage;
  steps: ChatActivity[];
  rows: (Pick<MessageRow, 'card' | 'segment'> | Exclude<ListRow, MessageRow>)[];
}

const noSteps: ChatActivity[] = [];

export class ChatRows {
  private texts = new Map<string, MessageText>();
  private firstId: string | undefined;
  /** How many of the newest messages the rows cover, with the hidden ones. */
  covered = 0;

  /**
   * The rows of the newest `count` visible messages, and of all since the first one shown before.
   * Rows that went as others came would scroll the list up, and it would stop following its end.
   */
  update(messages: readonly ChatMessage[], count: number, stepInStatus?: string): ListRow[] {
    const items: Item[] = [];
    const texts = new Map<string, MessageText>();
    const first = messages.findIndex(({ id }) => id === this.firstId);
    let index = messages.length - 1;
    for (; index >= 0 && (items.length < count || (first >= 0 && index >= first)); index--) {
      for (const message of splitMessage(messages, index).reverse()) {
        const steps = stepsOf(message, stepInStatus);
        const item = { message, steps, rows: this.readRows(message, index, messages, texts) };
        if (item.rows.length === 0 && showsWithoutText(message, steps)) item.rows.push({});
        if (item.rows.length > 0) items.unshift(item);
      }
    }
    this.texts = texts;
    this.firstId = messages[index + 1]?.id;
    this.covered = messages.length - index - 1;
    return items.flatMap((item, index) => toRows(items[index - 1], item, items[index + 1]));
  }

  private readRows(
    message: ChatMessage,
    index: number,
    messages: readonly ChatMessage[],
    texts: Map<string, MessageText>,
  ): Item['rows'] {
    const { id, role, content } = message;
    if (role === 'assistant' && !message.a2aSource) {
      if (shouldRenderKivoAgentWelcome(content, index, messages)) {
        return [{ kind: 'welcome', key: id }];
      }
      if (content === KIVOAGENT_KEY_MARKER) return [{ kind: 'key-button', key: id }];
      const file = readFileMarker(content);
      if (file) return [{ kind: 'file', key: id, ...file }];
    }
    const hasAttachments = message.attachment || message.attachments?.length;
    if (hasAttachments) return [{}];
    const card = role === 'assistant' ? readCard(content) : undefined;
    if (card) return card.Card ? [{ card }] : [];
    const text = this.texts.get(id) ?? new MessageText(role === 'user');
    texts.set(id, text);
    const shown = role === 'user' ? summarizeReport(content) : content;
    return text.update(shown).map((segment) => ({ segment }));
  }
}

function stepsOf({ role, activities }: ChatMessage, stepInStatus?: string): ChatActivity[] {
  if (role === 'user' || !activities) return noSteps;
  const isInStatus = ({ id }: ChatActivity) => id === stepInStatus;
  return activities.some(isInStatus) ? activities.filter((step) => !isInStatus(step)) : activities;
}

/** User messages, and messages with steps or files, are shown even without text. */
const showsWithoutText = ({ role, files }: ChatMessage, steps: ChatActivity[]) =>
  role === 'user' || steps.length > 0 || Boolean(files?.length);

function splitMessage(messages: readonly ChatMessage[], index: number): ChatMessage[] {
  const message = messages[index];
  if (!message) return [];
  if (message.role !== 'assistant' || message.a2aSource) return [message];
  const isSuppressed =
    shouldSuppressAssistantChatMessage(message.content, index, messages) ||
    isCoveredByAppCard(messages, index);
  if (isSuppressed && !message.files?.length) return [];
  return splitGluedFileMarker(message);
}

function toRows(before: Item | undefined, item: Item, after: Item | undefined): ListRow[] {
  const { message, steps, rows } = item;
  const isSameGroup = (other?: Item) =>
    other?.message.role === message.role && other.message.timestamp === message.timestamp;
  return rows.map((row, index) =>
    'kind' in row
      ? row
      : {
          ...row,
          kind: 'message',
          key: index > 0 ? `${message.id}/${index}` : message.id,
          message,
          steps,
          isFirst: index === 0,
          isLast: index === rows.length - 1,
          showTimestamp: !isSameGroup(after),
          isGrouped: isSameGroup(before),
        },
  );
}
