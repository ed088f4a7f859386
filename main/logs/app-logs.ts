// Per-app event logs. They are written only while `LIFECYCLE_LOG_WRITER` is on, and a failed write
// never throws to the caller.
import { statSync } from 'node:fs';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { readNewestLines } from '@kivostrell/node-kit/json-lines';
import { resolveAppLogPath } from '../app-home/app-paths.ts';
import { getFlags } from '../core/flags.ts';
import { appendJsonlEvent, type JsonlEvent, type LogFile } from './envelope.ts';
import type { AppSeqAllocator } from './sequence.ts';

const MAX_LOG_BYTES = 8 * 1024 * 1024;
const KEPT_LOG_BYTES = 4 * 1024 * 1024;
/** An app can fill these with its warnings and errors; their readers use only the newest lines. */
const cappedLogs: readonly LogFile[] = ['feedback', 'runtime-errors', 'violations'];

export function appendAppEvent(allocator: AppSeqAllocator, log: LogFile, event: JsonlEvent): void {
  if (!getFlags().LIFECYCLE_LOG_WRITER) return;
  try {
    appendJsonlEvent(allocator, log, event);
    if (cappedLogs.includes(log)) dropOldestLines(resolveAppLogPath(event.app_id, log));
  } catch (error) {
    const { app_id, event_type } = event;
    const reason = (error as Error).message;
    console.warn(`[${log}-log] append failed for ${app_id}/${event_type}:`, reason);
  }
}

function dropOldestLines(path: string): void {
  if (statSync(path).size <= MAX_LOG_BYTES) return;
  replaceFileSync(path, readNewestLines(path, KEPT_LOG_BYTES));
}
