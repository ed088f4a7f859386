// The trail of every file that a commit of an app changed. Always written.
import { readFileSync } from 'node:fs';
import { resolveAppLogPath } from '../app-branch/app-paths.ts';
import { appendJsonlEvent } from './envelope.ts';
import type { AppSeqAllocator } from './sequence.ts';

export interface RevLogEntry {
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
  let text: string;
  try {
    text = readFileSync(resolveAppLogPath(appId, 'rev-log'), 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
  for (let end = text.length; end > 0; ) {
    const start = text.lastIndexOf('\n', end - 1) + 1;
    const rev = committedRev(text.slice(start, end));
    if (rev !== undefined) return rev;
    end = start - 1;
  }
  return -1;
}

function committedRev(line: string): number | undefined {
  try {
    const event = JSON.parse(line);
    const isCommit = event?.event_type === eventType && typeof event.app_rev === 'number';
    return isCommit ? event.app_rev : undefined;
  } catch {
    return undefined;
  }
}
