// Decides which copies an install replaces, and builds them together with their metadata.
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AppMode } from '../../contracts/ipc/branch.ts';
import { buildAppLayoutForBranchOps } from '../app-branch/branch-deps.ts';
import { getAppBranchFreshnessState } from '../app-branch/freshness.ts';
import { hashComparableAppFiles } from '../app-branch/hash.ts';
import { type AppMeta, loadMeta, META_SCHEMA_VERSION } from '../app-branch/meta.ts';
import { exists } from '../app-branch/recovery.ts';
import { META_FILENAME, resolveInside } from '../app-home/app-paths.ts';
import { atomicClone } from '../app-home/atomic-mv.ts';
import { moveOrCopy } from './file-tree.ts';
import { readAnyManifest, textOr } from './package-record.ts';

export interface PlacementRequest {
  /** `stable-if-any` is main for an app that has a main copy, else branch. */
  mode: AppMode | 'stable-if-any';
  /** Whether a main install also replaces a branch copy that is runnable. */
  refork: boolean | 'if-unedited';
}

interface Placement {
  /** The copy that receives the package. */
  mode: AppMode;
  /** Whether the branch copy is replaced; always true for a branch install. */
  withBranch: boolean;
}

export async function planPlacement(
  appId: string,
  { mode, refork }: PlacementRequest,
): Promise<Placement> {
  const { appPath, mainPath, branchPath } = buildAppLayoutForBranchOps(appId);
  if (mode === 'branch' || (mode === 'stable-if-any' && !(await exists(mainPath)))) {
    return { mode: 'branch', withBranch: true };
  }
  if (refork === true || !(await isRunnable(branchPath))) return { mode: 'main', withBranch: true };
  if (refork === false) return { mode: 'main', withBranch: false };
  const { branchStatus } = await getAppBranchFreshnessState(appId, await loadMeta(appPath));
  return { mode: 'main', withBranch: branchStatus === 'clean' || branchStatus === 'stale' };
}

/** The copy whose version the app's saved state most likely belongs to. */
export async function findPreviousDir(
  appId: string,
  { withBranch }: Placement,
): Promise<string | undefined> {
  const { mainPath, branchPath } = buildAppLayoutForBranchOps(appId);
  for (const folder of withBranch ? [branchPath, mainPath] : [mainPath, branchPath]) {
    if (await isRunnable(folder)) return folder;
  }
  return undefined;
}

async function isRunnable(copyDir: string): Promise<boolean> {
  const manifest = readAnyManifest(copyDir);
  const page = manifest && resolveInside(copyDir, textOr(manifest.entry_html, 'index.html'));
  return page !== undefined && exists(page);
}

export async function buildNewCopies(
  appId: string,
  stagingDir: string,
  newDir: string,
  placement: Placement,
): Promise<void> {
  const { mode, withBranch } = placement;
  await moveOrCopy(stagingDir, join(newDir, mode));
  if (mode === 'main' && withBranch) await atomicClone(join(newDir, mode), join(newDir, 'branch'));
  await writeNewMeta(appId, newDir, placement);
}

/** Writes the `meta.json` that goes with the copies in `newDir`, unless the present one still fits. */
export async function writeNewMeta(
  appId: string,
  newDir: string,
  { mode, withBranch }: Placement,
): Promise<void> {
  const { appPath, mainPath } = buildAppLayoutForBranchOps(appId);
  const present = await loadMeta(appPath);
  const hasMain = mode === 'main' || (await exists(mainPath));
  if (mode === 'branch' && present?.hasMain === hasMain && !present.in_progress_op) return;

  const now = new Date().toISOString();
  const meta: AppMeta = {
    branchCreatedAt: now,
    ...present,
    hasMain,
    schemaVersion: META_SCHEMA_VERSION,
    // A marker that recovery could not settle describes copies that are being replaced.
    in_progress_op: undefined,
  };
  if (hasMain) meta.branchBaseAt ??= now;
  if (mode === 'main') {
    const hash = await hashComparableAppFiles(join(newDir, 'main'));
    meta.mainHash = hash;
    if (withBranch) {
      Object.assign(meta, { branchBaseAt: now, branchReforkedAt: now, branchBaseHash: hash });
    }
  }
  await writeFile(join(newDir, META_FILENAME), JSON.stringify(meta, null, 2));
}
