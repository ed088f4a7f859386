// Logs every file changed by an app's commits. Written regardless of feature flags.
import { closeSync, existsSync, fstatSync, openSync, readSync } from 'node:fs';
import { resolveAppLogPath } from '../app-home/app-paths.ts';
import { appendJsonlEvent } from './envelope.ts';
import type { AppSeqAllocator } from './sequence.ts';

interface RevLogEntry {
  app_id: string;
  app_rev: number;
  action: 'write' | 'delete';
  /** Relative to the app's folder, with "/" between its parts. */
  file: string;
  /** "sha256:" and the digest; like `bytes` only for writes. */
  content_hash?: string;
  bytes?: number;
}

const eventType = 'APP_REV_COMMITTED';
const initialTailBytes = 4096;

export function appendRevLog(allocator: AppSeqAllocator, entry: RevLogEntry): void {
  const { app_id, app_rev, ...payload } = entry;
  appendJsonlEvent(allocator, 'rev-log', {
    app_id,
    app_rev,
    source: 'broker',
    event_type: eventType,
    payload,
  });
}

/** The last revision in the log, −1 when it holds none, null without a log. */
export function readLastRevFromLog(appId: string): number | null {
  const path = resolveAppLogPath(appId, 'rev-log');
  if (!existsSync(path)) return null;
  const log = openSync(path, 'r');
  try {
    const { size } = fstatSync(log);
    // Read from the end: this runs on every write, and the log grows without bound.
    for (let length = initialTailBytes; ; length *= 16) {
      const start = Math.max(0, size - length);
      const tail = Buffer.alloc(size - start);
      readSync(log, tail, 0, tail.length, start);
      const lines = tail.toString('utf8').split('\n').reverse();
      const rev = lines.map(committedRev).find((one) => one !== undefined);
      if (rev !== undefined) return rev;
      if (start === 0) return -1;
    }
  } finally {
    closeSync(log);
  }
}

/** Undefined for a truncated or corrupt line. */
function committedRev(line: string): number | undefined {
  try {
    const event = JSON.parse(line);
    const isCommit = event?.event_type === eventType && typeof event.app_rev === 'number';
    return isCommit ? event.app_rev : undefined;
  } catch {
    return undefined;
  }
}
