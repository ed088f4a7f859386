// Tells which of an app's earlier journeys an edit has changed or removed: the user gets to know it,
// since a journey that follows the code would hide what the edit has broken.
import { isRecord } from '../records.ts';

/** Takes two versions of the journeys file. Returns the goals. */
export function listChangedJourneys(before: string | undefined, now: string | undefined): string[] {
  const present = new Set(readJourneys(now).map((one) => JSON.stringify(one)));
  return readJourneys(before)
    .filter((one) => !present.has(JSON.stringify(one)))
    .map(({ goal }) => String(goal));
}

function readJourneys(text = '[]'): Record<string, unknown>[] {
  try {
    const journeys: unknown = JSON.parse(text);
    return Array.isArray(journeys) ? journeys.filter(isRecord) : [];
  } catch {
    return [];
  }
}
