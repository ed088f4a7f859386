// One line for each crash of an app's server, in at most ten files per app.
import { renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { appendJsonLine, readJsonLines } from '@kivostrell/node-kit/json-lines';
import { messageOf } from '../../contracts/message-of.ts';
import { sanitizeAppId } from '../app-home/app-paths.ts';
import { getDotFolder } from '../core/paths.ts';

interface CrashRecord {
  ts: string;
  app_id: string;
  reason: string;
  pid?: number | undefined;
  exit_code?: number | null;
  signal?: string | null;
  last_stderr?: string;
}

const MAX_FILES = 10;
const MAX_FILE_BYTES = 1024 * 1024;

/** Never throws. */
export function appendCrashLog(record: CrashRecord): void {
  try {
    const path = crashLogPath(record.app_id);
    if ((statSync(path, { throwIfNoEntry: false })?.size ?? 0) >= MAX_FILE_BYTES) rotate(path);
    appendJsonLine(path, record);
  } catch (error) {
    console.warn(`[mcp-proxy/crash-log] write failed for ${record.app_id}:`, messageOf(error));
  }
}

/** Oldest first, from the current file only. */
export function readRecentCrashes(appId: string, max = 20): CrashRecord[] {
  return (readJsonLines<CrashRecord>(crashLogPath(appId)) ?? []).slice(-max);
}

function crashLogPath(appId: string): string {
  const root = process.env.KIVOSTRELL_LOGS_ROOT || join(getDotFolder(), 'logs');
  return join(root, sanitizeAppId(appId), 'crash.log');
}

/** The first rename replaces the oldest file. */
function rotate(path: string): void {
  for (let index = MAX_FILES - 1; index > 0; index--) {
    try {
      renameSync(index === 1 ? path : `${path}.${index - 1}`, `${path}.${index}`);
    } catch {
      // There are not that many files yet.
    }
  }
}
