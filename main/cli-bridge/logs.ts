import {
  LOG_TYPES,
  type LogEntry,
  type LogsResponse,
} from '../../contracts/cli-bridge/messages.ts';
import { isOneOf } from '../../contracts/records.ts';
import { MAX_TAIL, readJsonlTail } from '../logs/log-reader.ts';
import { getLogFacade } from '../logs/services.ts';
import { type BridgeRequest, clamp, invalid, optionalNumber, optionalText } from './http.ts';

const DEFAULT_TAIL = 50;

export async function serveLogs({ appId, input }: BridgeRequest): Promise<LogsResponse> {
  const { type = 'all' } = input;
  const tail = clamp(Math.floor(optionalNumber(input.tail) ?? DEFAULT_TAIL), 0, MAX_TAIL);
  const since = optionalText(input.since);
  if (type === 'all') return { ok: true, appId, type, ...(await readAllLogs(appId, tail, since)) };
  if (!isOneOf(LOG_TYPES, type)) throw invalid(`type must be all, ${LOG_TYPES.join(', ')}`);
  writeFoldedErrors();
  const entries = await readJsonlTail(appId, type, { n: tail, since });
  return { ok: true, appId, type, count: entries.length, entries };
}

/** The newest entries across all of the app's logs, each with its log type as `source`. */
export async function readAllLogs(appId: string, tail: number, since: string | undefined) {
  writeFoldedErrors();
  const logs = await Promise.all(
    LOG_TYPES.map(async (type) => ({
      type,
      entries: await readJsonlTail(appId, type, { n: tail, since }),
    })),
  );
  const all = logs
    .flatMap(({ type, entries }) => entries.map((entry): LogEntry => ({ ...entry, source: type })))
    .sort((a, b) => String(a.ts ?? '').localeCompare(String(b.ts ?? '')));
  const entries = all.slice(-tail);
  return {
    count: entries.length,
    sources: logs.map(({ type, entries }) => ({ type, count: entries.length })),
    truncated: all.length > tail || logs.some((log) => log.entries.length >= tail),
    entries,
  };
}

/** Errors wait up to a minute for repeats. A self-test must see those that were just thrown. */
function writeFoldedErrors(): void {
  getLogFacade().flushErrors();
}
