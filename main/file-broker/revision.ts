// An app's revision is stored twice: in `.app-rev` and in the last line of the revision log. A
// commit writes the log first, so a log that is one ahead indicates an interrupted commit.
import { createHash } from 'node:crypto';
import { open } from 'node:fs/promises';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { messageOf } from '../../contracts/message-of.ts';
import {
  getAppContainerDir,
  resolveAppLogPath,
  resolveAppRevMetaPath,
} from '../app-home/app-paths.ts';
import { fsyncDir } from '../app-home/atomic-mv.ts';
import { readTextIfThere } from '../core/read-text.ts';
import { appendRevLog, readLastRevFromLog } from '../logs/revision-log.ts';
import type { AppSeqAllocator } from '../logs/sequence.ts';
import { ioError, step } from './failure.ts';

/** One file of a commit, as the revision log names it. */
export type FileChange =
  | { action: 'write'; file: string; content_hash: string; bytes: number }
  | { action: 'delete'; file: string };

export function writeChange(file: string, content: string | Uint8Array): FileChange {
  const digest = createHash('sha256').update(content).digest('hex');
  const bytes = Buffer.byteLength(content);
  return { action: 'write', file, content_hash: `sha256:${digest}`, bytes };
}

/**
 * The app's revision. Throws if its two records disagree: returning 0 would let a caller overwrite
 * files it has never read.
 */
export async function readAppRevWithDualValidation(appId: string): Promise<number> {
  const stored = await readRevMeta(appId);
  const logged = readLastRevFromLog(appId);
  const current = stored ?? 0;
  const last = Math.max(logged ?? 0, 0);
  if (last === current) return current;
  if (last === current + 1) {
    await writeRevMeta(appId, last);
    console.warn(`[file-broker] finished an interrupted commit of ${appId}: revision ${last}`);
    return last;
  }
  if (stored === null) {
    throw ioError(
      `Inconsistent state: .app-rev missing but rev-log last entry has app_rev=${last}. Manual recovery needed for app "${appId}".`,
    );
  }
  if (logged === null) {
    throw ioError(
      `Inconsistent state: .app-rev says ${stored} but rev-log.jsonl missing. Manual recovery needed for app "${appId}".`,
    );
  }
  throw ioError(
    `Rev mismatch: .app-rev=${stored} vs rev-log last=${last}. Corruption detected for app "${appId}".`,
  );
}

export async function commitRevision(
  allocator: AppSeqAllocator,
  appId: string,
  appRev: number,
  changes: readonly FileChange[],
): Promise<void> {
  for (const change of changes) {
    appendRevLog(allocator, { app_id: appId, app_rev: appRev, ...change });
  }
  await flushRevLog(appId);
  await writeRevMeta(appId, appRev);
}

/** The stored revision, null without one. */
export async function readRevMeta(appId: string): Promise<number | null> {
  const path = resolveAppRevMetaPath(appId);
  const text = await step('Failed to read .app-rev', () => readTextIfThere(path));
  if (text === undefined) return null;
  const rev = Number.parseInt(text.trim(), 10);
  if (!(rev >= 0)) throw ioError(`Corrupt .app-rev content: "${text}"`);
  return rev;
}

/** At start-up, restores a lost or corrupt `.app-rev` from the log. */
export async function restoreLostRevision(appId: string): Promise<void> {
  const logged = readLastRevFromLog(appId) ?? 0;
  if (logged <= 0 || (await readRevMeta(appId).catch(() => null)) !== null) return;
  await writeRevMeta(appId, logged);
  console.warn(`[file-broker] took the lost revision of ${appId} from its log: ${logged}`);
}

async function writeRevMeta(appId: string, appRev: number): Promise<void> {
  await atomicWrite(resolveAppRevMetaPath(appId), String(appRev));
  // The commit has already taken effect, so an error here must not fail it.
  await fsyncDir(getAppContainerDir(appId)).catch((error) =>
    console.warn(`[file-broker] cannot flush the folder of ${appId}:`, messageOf(error)),
  );
}

/** After a power loss `.app-rev` must not be ahead of the log. */
async function flushRevLog(appId: string): Promise<void> {
  const log = await open(resolveAppLogPath(appId, 'rev-log'), 'a');
  try {
    await log.datasync();
  } finally {
    await log.close();
  }
}
