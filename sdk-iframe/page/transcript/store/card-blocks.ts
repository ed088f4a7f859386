// An agent writes a card into its text as a ```card:kind fence or as a <card:kind> element.
import { parseRecord } from '../../../../contracts/records.ts';
import type { Card, Fields, TranscriptMessage } from './messages.ts';

type Segment = { text: string } | { cardType: string; payload: Fields };

/** A run shows one card of these types for each card key. */
const COALESCED_CARD_TYPES = new Set([
  'kickoff',
  'working',
  'progress',
  'progress_notify',
  'headsup',
  'ask',
  'credential',
  'fallback',
  'done',
  'plan',
  'resume',
  'pending',
]);

/** The page makes these cards itself, so the agent's are dropped. */
export const HOST_OWNED_LLM_CARD_TYPES = new Set([
  'kickoff',
  'working',
  'progress',
  'progress_notify',
  'chat',
  'chat_message',
  'error',
  'error_friendly',
]);

// The lookahead keeps a kind from giving up letters to the body.
const blockPattern =
  /```card:([a-z_.-]+)(?![a-z_.-])(.*?)```|<card:([a-z_.-]+)>(.*?)<\/card:\3>/gis;

export const hasCardOpener = (text: string) => text.includes('```card:') || text.includes('<card:');

/** The texts and cards in their order; empty if the text holds no complete card. */
export function splitCardBlocks(text: string): Segment[] {
  const segments: Segment[] = [];
  let end = 0;
  for (const match of hasCardOpener(text) ? text.matchAll(blockPattern) : []) {
    const cardType = (match[1] ?? match[3] ?? '').toLowerCase().replace(/[.-]/g, '_');
    const body = (match[2] ?? match[4] ?? '').trim();
    const payload = parseRecord(body) ?? { __raw: body };
    segments.push({ text: text.slice(end, match.index) }, { cardType, payload });
    end = match.index + match[0].length;
  }
  return end === 0 ? [] : [...segments, { text: text.slice(end) }];
}

/** Keeps the last card of each run and key. It inherits the id and times of the one it replaces. */
export function coalesceCards(messages: TranscriptMessage[]): TranscriptMessage[] {
  const latest = new Map<string, Card>();
  const replaced = new Set<TranscriptMessage>();
  for (const card of messages) {
    if (card.type !== 'card' || !COALESCED_CARD_TYPES.has(card.cardType)) continue;
    const key = `${card.runId ?? '_no_run'}::${card.cardKey ?? card.cardType}`;
    const earlier = latest.get(key);
    latest.set(key, card);
    if (!earlier) continue;
    replaced.add(earlier);
    // A new question needs its own countdown and an unanswered card.
    if (card.cardType !== 'ask') card.id = earlier.id;
    if (earlier.createdAt) card.createdAt ||= earlier.createdAt;
    if (earlier.visibleAfter) card.visibleAfter ||= earlier.visibleAfter;
  }
  return replaced.size > 0 ? messages.filter((message) => !replaced.has(message)) : messages;
}
