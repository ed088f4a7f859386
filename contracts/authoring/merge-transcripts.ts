import { parseJson } from '../markers/grammar.ts';
import { isRecord, isText } from '../records.ts';

/** Merges two stored transcripts, each the JSON text of a list. On equal items `to` wins. */
export function mergeTranscriptRaw(to: string | null, from: string | null): string | null {
  if (!to || !from) return to || from || null;
  const [target, joining] = [parseJson(to), parseJson(from)];
  if (!Array.isArray(target) || !Array.isArray(joining)) return from.length > to.length ? from : to;
  const items = new Map<string, unknown>();
  for (const item of [...target, ...joining]) {
    const key = messageKeyOf(item);
    if (!items.has(key)) items.set(key, item);
  }
  return JSON.stringify([...items.values()]);
}

function messageKeyOf(item: unknown): string {
  if (!isRecord(item)) return JSON.stringify(item);
  if (isText(item.id)) return `id:${item.id}`;
  const { type, role, label, cardType, cardKey, payload } = item;
  const text = typeof item.text === 'string' ? item.text : item.content;
  const texts = [type, role, text, label, cardType, cardKey].map((one) => (isText(one) ? one : ''));
  return JSON.stringify({ texts, payload });
}
