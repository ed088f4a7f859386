// Mirrors the bus into the main chat.
import {
  type A2AState,
  applyA2AEvent,
  isUnfinished,
} from '../../../contracts/a2a/message-states.ts';
import { type A2AEvent, isTerminalStatus, messageIdOf } from '../../../contracts/a2a/records.ts';
import { t } from '../../store/translate.ts';
import { injectSyntheticToolTurn } from './a2a-synthetic-inject.ts';
import { listCards, sourceOf, writeCard } from './chat-cards.ts';

export class ChatProjection {
  readonly #states = new Map<string, A2AState>();
  /** Live events wait here for the journal. */
  #early: A2AEvent[] | undefined = [];

  /**
   * Brings the stored cards up to date. Of the missing ones it adds only those of unfinished
   * messages, so that a cleared chat stays cleared.
   */
  replay(journal: readonly A2AEvent[]): void {
    const early = this.#early ?? [];
    this.#early = undefined;
    for (const event of [...journal, ...early]) applyA2AEvent(this.#states, event);
    const liveIds = new Set(early.map(messageIdOf));
    const cards = new Map(listCards().map((card) => [card.a2aSource?.messageId, card]));
    for (const [id, state] of this.#states) {
      const card = cards.get(id);
      if (card || liveIds.has(id) || isUnfinished(state)) project(state, card?.timestamp);
    }
    for (const { a2aSource: source, timestamp } of cards.values()) {
      if (!source || isTerminalStatus(source.status) || this.#states.has(source.messageId))
        continue;
      const text = t('a2a.deliveryFailed', { reason: t('a2a.lost') });
      writeCard({ ...source, status: 'failed' }, text, { timestamp });
    }
  }

  onEvent(event: A2AEvent): void {
    if (this.#early) {
      this.#early.push(event);
      return;
    }
    const state = applyA2AEvent(this.#states, event);
    if (state) project(state);
  }
}

function project(state: A2AState, timestamp?: string): void {
  const { envelope, status, completion } = state;
  const text = textOf(state);
  if (text === undefined) return;
  const shown = listCards().find(({ a2aSource }) => a2aSource?.messageId === envelope.id);
  const shownStatus = shown?.a2aSource?.status ?? '';
  if (shownStatus === status) return;
  const sessionId = envelope.context?.sessionId;
  writeCard(sourceOf(envelope, status), text, { timestamp, sessionId });
  if (completion && !isTerminalStatus(shownStatus)) {
    void injectSyntheticToolTurn(envelope, completion);
  }
}

/** Undefined when the card must stay as it is. */
function textOf({ envelope, status, completion }: A2AState): string | undefined {
  const { from, to, text } = envelope;
  if (to.kind === 'main') return text;
  if (from.kind !== 'main') return undefined;
  if (completion) return completion.text || t('a2a.emptyAnswer');
  // The answer follows its status at once.
  if (status === 'completed' || status === 'failed') return undefined;
  return t('a2a.sent', { name: to.displayName, text });
}
