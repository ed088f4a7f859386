// The second half of every merge and discard: fork a fresh branch copy from the stable one.
import { mkdir, readdir, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { randomSuffix } from '@kivostrell/node-kit/atomic-write';
import { type AtomicMvFn, atomicClone, fsyncDir } from '../app-home/atomic-mv.ts';
import { hashComparableAppFiles, isIgnoredFile } from './hash.ts';
import { type AppMeta, loadOrInitMeta, readMeta, writeMeta } from './meta.ts';
import { type BranchOpsLayout, exists } from './recovery.ts';
import { removeUnfinished, type TrashKind, trashApp, UNFINISHED_PREFIX } from './trash-gc.ts';

export interface Refork {
  move: AtomicMvFn;
  /** When the operation started. */
  ts: string;
  /** Fallback in case the metadata can no longer be read. */
  lastMeta?: AppMeta | undefined;
  onPhase?: (phase: 'clone_main_to_branch' | 'fsync_container' | 'clear_in_progress_op') => void;
}

/** Clears the marker as its last step. */
export async function reforkBranch(layout: BranchOpsLayout, refork: Refork): Promise<void> {
  refork.onPhase?.('clone_main_to_branch');
  // Hashing needs the processor and cloning the disk, so both take place at once.
  const hashing = hashComparableAppFiles(layout.mainPath);
  // Awaited below, unless the clone fails first.
  hashing.catch(() => {});
  if (!(await hasCompleteBranch(layout))) {
    await setAsideIfExists(layout.branchPath, 'branch', layout, refork.move);
    await cloneMainToBranch(layout, refork.move);
  }
  refork.onPhase?.('fsync_container');
  await fsyncDir(layout.appPath);
  refork.onPhase?.('clear_in_progress_op');
  await writeReforkedMeta(layout, refork, await hashing);
}

/**
 * An operation that failed at its very end left a fresh branch copy, and the user may have worked on
 * it since.
 */
async function hasCompleteBranch({ mainPath, branchPath }: BranchOpsLayout): Promise<boolean> {
  if (!(await exists(branchPath))) return false;
  const branchNames = new Set(await readdir(branchPath));
  const mainNames = (await readdir(mainPath)).filter((name) => !isIgnoredFile(name));
  return branchNames.size > 0 && mainNames.every((name) => branchNames.has(name));
}

export async function setAsideIfExists(
  path: string,
  kind: TrashKind,
  { trashPath }: BranchOpsLayout,
  move: AtomicMvFn,
): Promise<void> {
  if (!(await exists(path))) return;
  const wasEmpty = await rmdir(path).then(
    () => true,
    () => false,
  );
  if (!wasEmpty) await trashApp(path, kind, trashPath, { atomicMv: move });
}

/** Clones under a temporary name and renames: a partial copy must never be served or merged. */
async function cloneMainToBranch(
  { mainPath, branchPath, trashPath }: BranchOpsLayout,
  move: AtomicMvFn,
): Promise<void> {
  // A unique name, because an earlier leftover may be undeletable.
  const unfinished = join(trashPath, `${UNFINISHED_PREFIX}branch-${randomSuffix()}`);
  await mkdir(trashPath, { recursive: true });
  await removeUnfinished(trashPath);
  try {
    await atomicClone(mainPath, unfinished);
    await move(unfinished, branchPath);
  } catch (error) {
    await rm(unfinished, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
}

async function writeReforkedMeta(
  { appPath }: BranchOpsLayout,
  { ts, lastMeta }: Refork,
  hash: string | undefined,
): Promise<void> {
  const stored = (await readMeta(appPath)) ?? lastMeta ?? (await loadOrInitMeta(appPath));
  const { in_progress_op: _, branchBaseHash: __, mainHash: ___, ...kept } = stored;
  const meta = { ...kept, hasMain: true, branchBaseAt: ts, branchReforkedAt: ts } as AppMeta;
  if (hash !== undefined) Object.assign(meta, { branchBaseHash: hash, mainHash: hash });
  await writeMeta(appPath, meta, { fsyncParent: fsyncDir });
}
