import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { readNewestLines } from '@kivostrell/node-kit/json-lines';
import { APP_LOG_FILES, getAppContainerDir, sanitizeAppId } from '../app-home/app-paths.ts';

/** The highest number is among the newest lines, and reading all of a long log takes seconds. */
const SCANNED_BYTES = 1024 * 1024;

/**
 * Numbers an app's events across all its logs. No counter is stored: after a restart, numbering
 * continues above the highest number in the logs. Use `getSeqAllocator` for the shared instance.
 */
export class AppSeqAllocator {
  private readonly next = new Map<string, number>();

  nextSeq(appId: string): number {
    const id = sanitizeAppId(appId);
    const seq = this.next.get(id) ?? Math.max(...logPaths(id).map(readHighest)) + 1;
    this.next.set(id, seq + 1);
    return seq;
  }

  /** Preloads the counter from the logs; returns the next event's number. */
  async init(appId: string): Promise<number> {
    const id = sanitizeAppId(appId);
    if (!this.next.has(id)) {
      const seq = highest(await Promise.all(logPaths(id).map(readLogLater))) + 1;
      // An event may have come in the meantime.
      if (!this.next.has(id)) this.next.set(id, seq);
    }
    return this.next.get(id) ?? 0;
  }

  peek(appId: string): number | undefined {
    return this.next.get(sanitizeAppId(appId));
  }

  /** For an app whose files were removed. */
  reset(appId: string): void {
    this.next.delete(sanitizeAppId(appId));
  }
}

function logPaths(appId: string): string[] {
  return APP_LOG_FILES.map((name) => join(getAppContainerDir(appId), name));
}

function readHighest(path: string): number {
  try {
    const seq = highest([readNewestLines(path, SCANNED_BYTES)]);
    // A single line can be longer than what was read.
    return seq < 0 ? highest([readFileSync(path, 'utf8')]) : seq;
  } catch (error) {
    return highest([emptyIfMissing(error)]);
  }
}

function readLogLater(path: string): Promise<string> {
  return readFile(path, 'utf8').catch(emptyIfMissing);
}

function emptyIfMissing(error: unknown): string {
  if ((error as NodeJS.ErrnoException).code === 'ENOENT') return '';
  throw error;
}

/** Scans every line: neighbouring numbers need not ascend, and a crash may have truncated a line. */
function highest(logs: string[]): number {
  let result = -1;
  for (const line of logs.flatMap((log) => log.split('\n'))) {
    const seq = seqOf(line);
    if (typeof seq === 'number' && seq > result) result = seq;
  }
  return result;
}

function seqOf(line: string): unknown {
  if (!line.includes('"seq"')) return undefined;
  try {
    return JSON.parse(line)?.seq;
  } catch {
    return undefined;
  }
}
