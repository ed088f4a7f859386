// Merge promotes the branch copy to the stable one; discard recreates the branch copy from the
// stable one. The replaced copy goes to the trash, and each step is recorded before it is taken.
import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { type AtomicMvFn, atomicMv, fsyncDir } from '../app-home/atomic-mv.ts';
import { withFolderLock } from '../app-home/container-lock.ts';
import { executeRecovery } from './execute-recovery.ts';
import {
  type AppMeta,
  type InProgressOp,
  loadOrInitMeta,
  readMeta,
  setInProgressOp,
} from './meta.ts';
import { type BranchOpsLayout, exists, inspectRecovery, planBootRecovery } from './recovery.ts';
import { type Refork, reforkBranch } from './refork.ts';
import { preflushAppSqlite } from './sqlite-flush.ts';
import { chooseTrashName } from './trash-gc.ts';

export interface MergeOpsDeps {
  /** Moves copies; defaults to `atomicMv`, which does not retry. */
  retryableMv?: AtomicMvFn;
  preflushSqlite?: (branchPath: string) => Promise<unknown>;
  /** Stops or flushes whatever still works on the app's files; only called if `appId` is set. */
  gracefulFlushWorker?: (appId: string) => Promise<unknown>;
  runTrashGC?: (trashPath: string) => Promise<unknown>;
  onProgress?: (event: MergeProgressEvent) => void;
  appId?: string;
}

export type MergeProgressEvent =
  | { phase: 'graceful_flush'; appId: string }
  | { phase: 'preflush_sqlite'; branchPath: string }
  | { phase: 'mv_main_to_trash'; oldMainTrashName: string }
  | { phase: 'mv_branch_to_trash'; oldBranchTrashName: string }
  | { phase: 'mv_branch_to_main' }
  | { phase: 'clone_main_to_branch' }
  | { phase: 'fsync_container' }
  | { phase: 'clear_in_progress_op' }
  | { phase: 'trash_gc' }
  | { phase: 'done'; ok: boolean };

interface OperationError {
  code: string;
  message: string;
}

interface MergeResult {
  ok: boolean;
  /** The trash name of the replaced stable copy, set even if the move failed. */
  newMainTrashName?: string;
  /** Whether there was a stable copy before. */
  hadMain: boolean;
  error?: OperationError;
}

interface DiscardResult {
  ok: boolean;
  oldBranchTrashName?: string;
  error?: OperationError;
}

/** Never throws: a failure becomes a result, and the marker stays for the next start. */
export async function executeMerge(
  layout: BranchOpsLayout,
  deps: MergeOpsDeps = {},
): Promise<MergeResult> {
  const result: MergeResult = { ok: true, hadMain: await isThere(layout.mainPath) };
  return conclude(result, 'MERGE_FAILED', deps, async () => {
    await flushWorker(deps);
    await withFolderLock(layout.appPath, () => merge(layout, deps, result));
  });
}

async function merge(
  layout: BranchOpsLayout,
  deps: MergeOpsDeps,
  result: MergeResult,
): Promise<void> {
  const { appPath, mainPath, branchPath, trashPath } = layout;
  const move = deps.retryableMv ?? atomicMv;
  const lastMeta = await finishInterrupted(layout, deps);
  if (!(await hasFiles(branchPath))) {
    throw codedError('ENOENT', `ENOENT: there is no branch copy to merge at ${branchPath}`);
  }

  await preflush(branchPath, deps);
  const ts = new Date().toISOString();
  // An I/O error here must not be mistaken for a missing stable copy.
  result.hadMain = await exists(mainPath);
  const oldMainTrashName = result.hadMain ? await chooseTrashName('main', trashPath) : undefined;
  const mark = (step: 1 | 2 | 3) => record(appPath, { type: 'merge', step, ts, oldMainTrashName });

  await mark(1);
  await mkdir(trashPath, { recursive: true });
  if (oldMainTrashName) {
    result.newMainTrashName = oldMainTrashName;
    deps.onProgress?.({ phase: 'mv_main_to_trash', oldMainTrashName });
    await move(mainPath, join(trashPath, oldMainTrashName));
  }
  await mark(2);
  deps.onProgress?.({ phase: 'mv_branch_to_main' });
  await move(branchPath, mainPath);
  try {
    await mark(3);
    await renewBranch(layout, deps, { move, ts, lastMeta });
  } catch (error) {
    // The app is merged. Its next edit, or the next start, makes the missing branch copy.
    console.warn(`[app-branch/ops] no new branch copy: ${(error as Error).message}`);
  }
}

/** Never throws, like `executeMerge`. Without a stable copy nothing is touched. */
export async function executeDiscard(
  layout: BranchOpsLayout,
  deps: MergeOpsDeps = {},
): Promise<DiscardResult> {
  if (!(await isThere(layout.mainPath)) && !(await findMainSetAside(layout))) {
    return { ok: false, error: { code: noMain.code, message: noMain.message } };
  }
  const result: DiscardResult = { ok: true };
  return conclude(result, 'DISCARD_FAILED', deps, async () => {
    await flushWorker(deps);
    await withFolderLock(layout.appPath, () => discard(layout, deps, result));
  });
}

async function discard(
  layout: BranchOpsLayout,
  deps: MergeOpsDeps,
  result: DiscardResult,
): Promise<void> {
  const { appPath, mainPath, branchPath, trashPath } = layout;
  const move = deps.retryableMv ?? atomicMv;
  await restoreStableCopy(layout, move);
  const lastMeta = await finishInterrupted(layout, deps);
  if (!(await isThere(mainPath))) throw codedError(noMain.code, noMain.message);

  await preflush(branchPath, deps);
  const ts = new Date().toISOString();
  const hasBranch = await exists(branchPath);
  const oldBranchTrashName = hasBranch ? await chooseTrashName('branch', trashPath) : undefined;
  const mark = (step: 1 | 2) => record(appPath, { type: 'discard', step, ts, oldBranchTrashName });

  await mark(1);
  await mkdir(trashPath, { recursive: true });
  if (oldBranchTrashName) {
    result.oldBranchTrashName = oldBranchTrashName;
    deps.onProgress?.({ phase: 'mv_branch_to_trash', oldBranchTrashName });
    await move(branchPath, join(trashPath, oldBranchTrashName));
  }
  await mark(2);
  await renewBranch(layout, deps, { move, ts, lastMeta });
}

const noMain = {
  code: 'NO_MAIN',
  message: 'cannot discard branch: main/ does not exist (nothing to fork from)',
};

/**
 * Finishes an earlier operation that had already moved copies; returns the metadata to continue
 * with.
 */
async function finishInterrupted(layout: BranchOpsLayout, deps: MergeOpsDeps): Promise<AppMeta> {
  const meta = await loadOrInitMeta(layout.appPath, { fsyncParent: fsyncDir });
  const decision = await inspectRecovery(layout, meta);
  if (decision.kind !== 'redo_merge' && decision.kind !== 'redo_discard') return meta;
  await executeRecovery(layout, decision, deps);
  return loadOrInitMeta(layout.appPath, { fsyncParent: fsyncDir });
}

/**
 * The marker of a merge that moved the stable copy to the trash and stopped before replacing it.
 */
async function findMainSetAside(layout: BranchOpsLayout) {
  const decision = await planBootRecovery(layout);
  if (decision.kind !== 'redo_merge' || decision.fromStep !== 2) return undefined;
  const op = (await readMeta(layout.appPath))?.in_progress_op;
  return op?.type === 'merge' && op.oldMainTrashName ? op : undefined;
}

/** A discard should return to the last stable copy instead of completing the interrupted merge. */
async function restoreStableCopy(layout: BranchOpsLayout, move: AtomicMvFn): Promise<void> {
  const op = await findMainSetAside(layout);
  if (!op?.oldMainTrashName) return;
  await record(layout.appPath, { ...op, step: 1 });
  await move(join(layout.trashPath, op.oldMainTrashName), layout.mainPath);
}

function record(appPath: string, op: InProgressOp): Promise<void> {
  return setInProgressOp(appPath, op, { fsyncParent: fsyncDir });
}

/** Runs before the lock is taken: the work being stopped may itself be waiting for the lock. */
async function flushWorker({ gracefulFlushWorker, appId, onProgress }: MergeOpsDeps) {
  if (!gracefulFlushWorker || !appId) return;
  onProgress?.({ phase: 'graceful_flush', appId });
  await gracefulFlushWorker(appId);
}

async function preflush(branchPath: string, deps: MergeOpsDeps): Promise<void> {
  deps.onProgress?.({ phase: 'preflush_sqlite', branchPath });
  try {
    await (deps.preflushSqlite ?? preflushAppSqlite)(branchPath);
  } catch (error) {
    console.warn(
      `[app-branch/ops] preflushSqlite failed for ${branchPath}: ${(error as Error).message}`,
    );
  }
}

/** The last step of both operations: fork a new branch copy. */
async function renewBranch(
  layout: BranchOpsLayout,
  deps: MergeOpsDeps,
  refork: Refork,
): Promise<void> {
  await reforkBranch(layout, { ...refork, onPhase: (phase) => deps.onProgress?.({ phase }) });
  if (!deps.runTrashGC) return;
  deps.onProgress?.({ phase: 'trash_gc' });
  try {
    await deps.runTrashGC(layout.trashPath);
  } catch (error) {
    console.warn(`[app-branch/ops] trash GC failed: ${(error as Error).message}`);
  }
}

async function conclude<T extends { ok: boolean; error?: OperationError }>(
  result: T,
  fallbackCode: string,
  deps: MergeOpsDeps,
  work: () => Promise<void>,
): Promise<T> {
  try {
    await work();
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    result.ok = false;
    result.error = {
      code: typeof code === 'string' ? code : fallbackCode,
      message: message ?? String(error),
    };
  }
  deps.onProgress?.({ phase: 'done', ok: result.ok });
  return result;
}

function isThere(path: string): Promise<boolean> {
  return exists(path).catch(() => false);
}

async function hasFiles(folder: string): Promise<boolean> {
  return (await readdir(folder).catch(() => [])).length > 0;
}

function codedError(code: string, message: string): Error {
  return Object.assign(new Error(message), { code });
}
