// One reply is one chat message: a placeholder that is edited while the answer streams.
import { randomUUID } from 'node:crypto';
import type { FileLimit } from '@kivostrell/kivoagent/events';

export interface ChannelThreadingToolContext {
  chatId: string;
  rootId?: string | undefined;
  threadId?: string | undefined;
}

/** `cancel` is for the user's own stop, `interrupt` for any other end without an answer. */
export type LarkSendPhase = 'placeholder' | 'edit' | 'final' | 'cancel' | 'interrupt';

/** Resolves when the step is done, whatever the platform answered. */
export type LarkSendFn = (input: {
  ctx: ChannelThreadingToolContext;
  text?: string;
  final?: boolean;
  /** Identifies one reply. It is not the platform's id. */
  messageId?: string;
  phase?: LarkSendPhase;
  /** Which files the final text may send, if not any. */
  fileLimit?: FileLimit | undefined;
}) => Promise<void>;

export interface CardChannel {
  /** Returns the card's id at once. */
  postPlaceholder(ctx: ChannelThreadingToolContext): string;
  /** Takes the whole text so far. Only the latest is shown when the next edit is due. */
  editCard(cardId: string, text: string): void;
  finalizeCard(cardId: string, text: string, fileLimit?: FileLimit): Promise<void>;
  cancelCard(cardId: string, phase: 'cancel' | 'interrupt'): Promise<void>;
  /** True from the second call for an inbound message on. */
  isDuplicate(feishuMessageId: string): boolean;
}

/** The platform allows 20 edits per message, and the final text needs one. */
const MAX_STREAMING_EDITS = 15;
const FIRST_EDIT_DELAY_MS = 600;
/** Spreads the edits over about two and a half minutes. */
const EDIT_DELAY_GROWTH = 1.35;
const MAX_SEEN_MESSAGES = 5000;
/** The agent's markers, including one whose end has not arrived yet. */
const MARKER = /<!--KIVO.*?(?:-->|$)/gs;

interface Card {
  ctx: ChannelThreadingToolContext;
  edits: number;
  unshownText?: string | undefined;
  /** Set from scheduling an edit until it has been sent. */
  timer?: NodeJS.Timeout | undefined;
}

export function createCardChannelFromSend(send: LarkSendFn): CardChannel {
  const cards = new Map<string, Card>();
  /** The host has to know for longer: the platform redelivers messages after a reconnect. */
  const seenMessages = new Set<string>();

  function scheduleEdit(messageId: string): void {
    const card = cards.get(messageId);
    if (!card?.unshownText || card.timer || card.edits >= MAX_STREAMING_EDITS) return;
    const delayMs = FIRST_EDIT_DELAY_MS * EDIT_DELAY_GROWTH ** card.edits++;
    card.timer = setTimeout(async () => {
      const text = card.unshownText?.replace(MARKER, '');
      card.unshownText = undefined;
      await send({ ctx: card.ctx, messageId, text, phase: 'edit' });
      card.timer = undefined;
      scheduleEdit(messageId);
    }, delayMs);
  }

  async function end(
    messageId: string,
    phase: 'final' | 'cancel' | 'interrupt',
    text: string,
    fileLimit?: FileLimit,
  ): Promise<void> {
    const card = cards.get(messageId);
    if (!card) return;
    cards.delete(messageId);
    clearTimeout(card.timer);
    await send({ ctx: card.ctx, messageId, text, phase, final: true, fileLimit });
  }

  return {
    postPlaceholder(ctx) {
      const messageId = randomUUID();
      cards.set(messageId, { ctx, edits: 0 });
      void send({ ctx, messageId, phase: 'placeholder' });
      return messageId;
    },
    editCard(cardId, text) {
      const card = cards.get(cardId);
      if (!card) return;
      card.unshownText = text;
      scheduleEdit(cardId);
    },
    finalizeCard: (cardId, text, fileLimit) => end(cardId, 'final', text, fileLimit),
    cancelCard: (cardId, phase) => end(cardId, phase, ''),
    isDuplicate(feishuMessageId) {
      if (seenMessages.has(feishuMessageId)) return true;
      seenMessages.add(feishuMessageId);
      const [oldest = ''] = seenMessages;
      if (seenMessages.size > MAX_SEEN_MESSAGES) seenMessages.delete(oldest);
      return false;
    },
  };
}
