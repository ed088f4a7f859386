// Finds data that an app saves and never asks for again, for example because it reads another key.
import type { WatchedCall } from '../app-bridge/call-watch.ts';

const savedTable = /^\s*(?:insert|replace)\s+(?:or\s+\w+\s+)?into\s+["'`[]?(\w+)/i;

/** The key, file or table that a call saves to. */
function placeOf({ action, payload, error }: WatchedCall): string | undefined {
  if (error) return undefined;
  const { key, path, sql } = payload as Partial<Record<'key' | 'path' | 'sql', string>>;
  if (/(?:storage|db)\.set$/.test(action)) return key;
  if (action.endsWith('.appWrite')) return path;
  return action === 'db.exec' ? savedTable.exec(sql ?? '')?.[1] : undefined;
}

const reads = /(?:\.get|\.query|\.appRead)$/;
/** These can read anything. */
const readsAll = /storage\.(?!get$|set$|remove$)|\.appList$/;

/** `later` are the calls since the page was loaded anew. */
export function findUnreadData(
  saving: readonly WatchedCall[],
  later: readonly WatchedCall[],
): string | undefined {
  const places = saving.map(placeOf).filter((place) => place !== undefined);
  const texts = later.filter(({ action }) => reads.test(action)).map(({ payload }) => payload);
  const isRead = (place: string) => JSON.stringify(texts).includes(place);
  if (later.some(({ action }) => readsAll.test(action)) || places.some(isRead)) return undefined;
  return places[0];
}
