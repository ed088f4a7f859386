// Reads the newest entries of an app's log, tolerating a line that is still being written.
import type { LogType } from '../../contracts/cli-bridge/messages.ts';
import { parseRecord } from '../../contracts/records.ts';
import { resolveAppLogPath } from '../app-home/app-paths.ts';
import { readTextIfThere } from '../core/read-text.ts';

export interface JsonlTailOptions {
  /** How many entries, 50 when absent. */
  n?: number;
  /** Only entries of this time or later: a date-time text, or milliseconds since 1970. */
  since?: string | number;
}

/** One line; `ts`, `seq`, `event_type` and the rest as they were written. */
export type JsonlEntry = Record<string, unknown>;

export const MAX_TAIL = 500;
const MAX_SCAN_LINES = 2_000;
const defaultTail = 50;

export async function readJsonlTail(
  appId: string,
  log: LogType,
  options?: JsonlTailOptions,
): Promise<JsonlEntry[]> {
  const text = await readTextIfThere(resolveAppLogPath(appId, log));
  return parseJsonlContent(text ?? '', options);
}

/** In the order of the file, the newest last. */
export function parseJsonlContent(text: string, options: JsonlTailOptions = {}): JsonlEntry[] {
  const tail = tailSize(options.n);
  if (tail === 0) return [];
  const since = timeOf(options.since);
  return text
    .split('\n')
    .slice(-MAX_SCAN_LINES)
    .map(parseRecord)
    .filter((entry) => entry !== undefined)
    .filter((entry) => Number.isNaN(since) || isSince(entry.ts, since))
    .slice(-tail);
}

function tailSize(n: number | undefined): number {
  if (typeof n !== 'number' || !Number.isFinite(n)) return defaultTail;
  return Math.min(Math.max(Math.floor(n), 0), MAX_TAIL);
}

/** NaN if the bound is missing or invalid. */
function timeOf(bound: unknown): number {
  if (typeof bound === 'string') return Date.parse(bound);
  return typeof bound === 'number' && Number.isFinite(bound) ? bound : Number.NaN;
}

function isSince(ts: unknown, since: number): boolean {
  return typeof ts === 'string' && Date.parse(ts) >= since;
}
