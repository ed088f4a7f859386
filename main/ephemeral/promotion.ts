// Makes a staging workspace an app's main copy. The workspace is copied to `main.next`, and two
// renames swap it in. A journal in the copy tells the next start whether to finish or discard it.
import { existsSync } from 'node:fs';
import { copyFile, mkdir, open, rm, rmdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { atomicWrite, createFileSync } from '@kivostrell/node-kit/atomic-write';
import { isProcessAlive } from '@kivostrell/node-kit/process-tree';
import { readJsonRecord } from '../../contracts/package/app-dir-reader.ts';
import { META_FILENAME } from '../app-home/app-paths.ts';
import { fsyncDir } from '../app-home/atomic-mv.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { copyFolder } from '../app-home/copy-folder.ts';
import { retryableMv } from '../app-home/win-ebusy-retry.ts';
import { stringifyError } from './destroy-coordinator.ts';
import { removeFolder } from './orphan-sessions.ts';
import { getPromotionPaths, JOURNAL, type PromotionPaths } from './promotion-paths.ts';

/** `swapped`: the copy is complete and checked, and the renames may have begun. */
type PromoteState = 'preparing' | 'copying' | 'swapped' | 'finalized';

interface PromoteJournal {
  version: 1;
  state: PromoteState;
  sessionId: string;
  targetAppId: string;
  sourceRoot: string;
  targetRoot: string;
  stagingCopyRoot: string;
  targetRevision: number;
  prevRevision: number | null;
  startedAt: string;
  updatedAt: string;
  /** Only recorded. */
  contentHash?: string | undefined;
}

interface PromoteInput {
  sessionId: string;
  logicalAppId: string;
  sourceRoot: string;
  contentHash?: string;
}

type Outcome = { success: true } | { success: false; error: string };
type PromoteResult = Outcome & {
  sessionId: string;
  targetRoot: string;
  journal: PromoteJournal;
};

interface PromoteRecoveryScanResult {
  targetAppId: string;
  targetRoot: string;
  journal: PromoteJournal | undefined;
  action: 'cleanup-next' | 'resume-finalize' | 'observe';
}

let queue: Promise<unknown> = Promise.resolve();

/** Promotions run one at a time. After a failure, the app is the old one. */
export function promoteStaging(input: PromoteInput): Promise<PromoteResult> {
  const result = queue.then(() => withContainerLock(input.logicalAppId, () => promote(input)));
  queue = result.catch(() => {});
  return result;
}

async function promote(input: PromoteInput): Promise<PromoteResult> {
  const { sessionId, logicalAppId, sourceRoot, contentHash } = input;
  const paths = getPromotionPaths(logicalAppId);
  const startedAt = new Date().toISOString();
  const journal: PromoteJournal = {
    version: 1,
    state: 'preparing',
    sessionId,
    targetAppId: logicalAppId,
    sourceRoot,
    targetRoot: paths.target,
    stagingCopyRoot: paths.next,
    targetRevision: 0,
    prevRevision: null,
    startedAt,
    updatedAt: startedAt,
    contentHash,
  };
  let outcome = await takeLock(paths, journal);
  if (outcome.success) {
    outcome = await copyAndSwap(paths, journal).catch((error) => failure('unknown', error));
    await rm(paths.lock, { force: true }).catch(() => {});
  }
  return { ...outcome, sessionId, targetRoot: paths.target, journal };
}

async function takeLock(paths: PromotionPaths, journal: PromoteJournal): Promise<Outcome> {
  const { sessionId, startedAt } = journal;
  try {
    await mkdir(paths.container, { recursive: true });
    const holder = JSON.stringify({ sessionId, startedAt, pid: process.pid });
    createFileSync(paths.lock, holder);
    return { success: true };
  } catch (error) {
    const isTaken = (error as NodeJS.ErrnoException).code === 'EEXIST';
    const taken = `another promote in progress (lock file ${paths.lock} exists)`;
    return failure('lock', isTaken ? taken : error);
  }
}

async function copyAndSwap(paths: PromotionPaths, journal: PromoteJournal): Promise<Outcome> {
  const { next } = paths;
  await discardCopy(paths);
  // A workspace that was copied from an installed app carries that app's journal.
  const isJournal = (name: string, isAtTop: boolean) => isAtTop && name === JOURNAL;
  const folders = await copyFolder(journal.sourceRoot, next, copyDurably, isJournal);
  for (const folder of folders) await fsyncDir(join(next, folder));
  await record(next, journal, 'copying');
  if (!existsSync(join(next, 'index.html'))) {
    return failure('integrity', 'index.html missing in staging copy');
  }
  try {
    await record(next, journal, 'swapped');
    await swap(paths);
  } catch (error) {
    // Once the copy has been renamed, the new app is in place whatever failed afterwards.
    if (existsSync(next)) {
      await undoSwap(paths, journal);
      throw error;
    }
  }
  await finalize(paths, journal).catch((error) =>
    console.warn('[promote:finalize] the next start cleans up:', error),
  );
  return { success: true };
}

async function swap({ target, next, prev }: PromotionPaths): Promise<void> {
  if (existsSync(target)) {
    await removeFolder(prev);
    await retryableMv(target, prev);
  }
  await retryableMv(next, target);
}

/** The caller hears of a failure, so the next start must not install the copy after all. */
async function undoSwap(paths: PromotionPaths, journal: PromoteJournal): Promise<void> {
  await restorePrevious(paths).catch((error) =>
    console.warn('[promote:undo] the next start restores the app:', error),
  );
  // Deleting also works on a full disk.
  await record(paths.next, { ...journal }, 'copying').catch(() => discardCopy(paths));
}

async function finalize({ target, prev }: PromotionPaths, journal: PromoteJournal): Promise<void> {
  await record(target, journal, 'finalized');
  await removeFolder(prev);
}

async function restorePrevious({ target, prev }: PromotionPaths): Promise<void> {
  if (!existsSync(target) && existsSync(prev)) await retryableMv(prev, target);
}

/** The journal goes first: a half-deleted copy must not look complete. */
async function discardCopy({ next }: PromotionPaths): Promise<void> {
  await rm(join(next, JOURNAL), { force: true });
  await removeFolder(next);
}

/** What to do with the copy of an app's interrupted promotion, if there is one. Only reads. */
function scanPromoteOrphans(appId: string): PromoteRecoveryScanResult[] {
  const { target, next } = getPromotionPaths(appId);
  // A folder with metadata is an app's container, never a copy.
  if (!existsSync(next) || existsSync(join(next, META_FILENAME))) return [];
  const journal = readJournal(next);
  const state = journal?.state;
  const action =
    state === 'swapped' ? 'resume-finalize' : state === 'finalized' ? 'observe' : 'cleanup-next';
  return [{ targetAppId: appId, targetRoot: target, journal, action }];
}

async function applyRecovery({ targetAppId, action }: PromoteRecoveryScanResult) {
  const paths = getPromotionPaths(targetAppId);
  if (action === 'cleanup-next') await discardCopy(paths);
  if (action === 'resume-finalize' && existsSync(paths.next)) await swap(paths);
}

/** Leaves the app wholly old or wholly new, without leftovers. Can itself be interrupted. */
export function recoverPromotion(appId: string): Promise<void> {
  return withContainerLock(appId, async () => {
    const paths = getPromotionPaths(appId);
    const pid = readJsonRecord(paths.container, basename(paths.lock))?.pid;
    if (typeof pid === 'number' && pid !== process.pid && isProcessAlive(pid)) return;

    for (const finding of scanPromoteOrphans(appId)) await applyRecovery(finding);
    await restorePrevious(paths);
    const journal = readJournal(paths.target);
    if (journal?.state === 'swapped') await finalize(paths, journal);
    await removeFolder(paths.prev);
    await rm(paths.lock, { force: true });
    // Fails unless the container is empty, which it is after a discarded first promotion.
    await rmdir(paths.container).catch(() => {});
  });
}

const readJournal = (folder: string) =>
  readJsonRecord(folder, JOURNAL) as PromoteJournal | undefined;

async function record(folder: string, journal: PromoteJournal, state: PromoteState) {
  Object.assign(journal, { state, updatedAt: new Date().toISOString() });
  await atomicWrite(join(folder, JOURNAL), JSON.stringify(journal, null, 2));
  await fsyncDir(folder);
}

async function copyDurably(from: string, to: string): Promise<void> {
  await copyFile(from, to);
  // Windows flushes only a file that is open for writing.
  const file = await open(to, process.platform === 'win32' ? 'r+' : 'r');
  await file.sync().finally(() => file.close());
}

const failure = (stage: string, cause: unknown): Outcome => ({
  success: false,
  error: `[promote:${stage}] ${stringifyError(cause)}`,
});
