import type { AppBranchStatus } from '../../contracts/ipc/branch.ts';
import { looseVersionGt } from '../../contracts/package/loose-version.ts';
import { readRelease } from '../../contracts/package/release.ts';
import { buildAppLayoutForBranchOps } from './branch-deps.ts';
import { hashComparableAppFiles, newestComparableFileMtimeMs } from './hash.ts';
import { readMeta } from './meta.ts';
import { inspectCopy, isPublishedHere } from './release-record.ts';

export interface BranchFreshness {
  hasBranchChanges: boolean;
  branchStatus: Exclude<AppBranchStatus, 'branch-only'>;
}

/** Compares an app's two copies; `meta` is whatever metadata could be read. */
export async function getAppBranchFreshnessState(
  appId: string,
  meta?: { branchBaseHash?: unknown } | null,
): Promise<BranchFreshness> {
  const { mainPath, branchPath } = buildAppLayoutForBranchOps(appId);
  const [mainHash, branchHash] = await Promise.all([
    hashComparableAppFiles(mainPath),
    hashComparableAppFiles(branchPath),
  ]);
  return compareCopies(mainHash, branchHash, meta?.branchBaseHash);
}

/** `baseHash` is the stable copy's hash at the time the branch was forked. */
export function compareCopies(
  mainHash: string | undefined,
  branchHash: string | undefined,
  baseHash: unknown,
): BranchFreshness {
  if (!branchHash) return { hasBranchChanges: false, branchStatus: 'unknown' };
  if (branchHash === mainHash) return { hasBranchChanges: false, branchStatus: 'clean' };
  if (branchHash === baseHash) return { hasBranchChanges: false, branchStatus: 'stale' };
  return { hasBranchChanges: true, branchStatus: 'dirty' };
}

/** Whether the branch copy began as the present main copy, and so holds what was merged into it. */
export async function isForkOfMain(appId: string): Promise<boolean> {
  const { appPath, mainPath } = buildAppLayoutForBranchOps(appId);
  const { branchBaseHash, branchReforkedAt = '' } = (await readMeta(appPath)) ?? {};
  if (branchBaseHash === undefined) return false;
  if (branchBaseHash === (await hashComparableAppFiles(mainPath))) return true;
  // Earlier versions also hashed files that the desktop writes itself, so only the times can tell.
  const changedAt = await newestComparableFileMtimeMs(mainPath);
  return changedAt !== undefined && changedAt <= Date.parse(branchReforkedAt);
}

/**
 * Whether a merge would replace changes of the user's that the branch copy may lack, as after an
 * import over an app that they had changed. Only its maker knows whether they have been taken over.
 */
export async function mergeReplacesOwnWork(appId: string): Promise<boolean> {
  if (await isForkOfMain(appId)) return false;
  const { mainPath, branchPath } = buildAppLayoutForBranchOps(appId);
  const main = await inspectCopy(appId, 'main');
  const isOwn = main.hasOwnWork || (isPublishedHere(mainPath) && !isPublishedHere(branchPath));
  return isOwn && main.contentHash !== (await inspectCopy(appId, 'branch')).contentHash;
}

/** The release in the main copy, if it is newer than the one that the branch copy began as. */
export function findReplacedVersion(appId: string): string | undefined {
  const { mainPath, branchPath } = buildAppLayoutForBranchOps(appId);
  const [main, branch] = [readRelease(mainPath), readRelease(branchPath)];
  return main && branch && looseVersionGt(main.version, branch.version) ? main.version : undefined;
}
