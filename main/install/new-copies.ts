// Decides which copies an install replaces, and builds them together with their metadata.
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import type { StagedPackage } from '../../contracts/install/records.ts';
import type { AppMode } from '../../contracts/ipc/branch.ts';
import { looseVersionGt } from '../../contracts/package/loose-version.ts';
import { type Release, readRelease } from '../../contracts/package/release.ts';
import { buildAppLayoutForBranchOps } from '../app-branch/branch-deps.ts';
import { isForkOfMain } from '../app-branch/freshness.ts';
import { hashBothWays } from '../app-branch/hash.ts';
import { type AppMeta, loadMeta, META_SCHEMA_VERSION } from '../app-branch/meta.ts';
import { exists } from '../app-branch/recovery.ts';
import {
  continueRelease,
  inspectCopy,
  isPublishedHere,
  writeRelease,
} from '../app-branch/release-record.ts';
import { META_FILENAME, resolveInside } from '../app-home/app-paths.ts';
import { atomicClone, fsyncDir } from '../app-home/atomic-mv.ts';
import { readLineage } from '../app-index/lineage.ts';
import { flushTree, moveOrCopy } from './file-tree.ts';
import { readAnyManifest, textOr } from './package-record.ts';

export interface PlacementRequest {
  /** `stable-if-any` is main for an app that has a main copy, else branch. */
  mode: AppMode | 'stable-if-any';
  /** Replaces the branch copy even if it holds the user's work; only for the agents' own packages. */
  refork?: boolean;
  /**
   * Absent if the package continues the app's history, as what the user's agents deliver. Its version
   * is the package's own by default.
   */
  release?: (Omit<Release, 'version'> & { version?: string }) | undefined;
}

export interface Placement {
  /** The copy that receives the package. */
  mode: AppMode;
  /**
   * What the new branch copy is made from: the package, or the main copy that the package replaces.
   * Undefined keeps the present branch copy.
   */
  branchFrom?: 'package' | 'main' | undefined;
  release?: Release | undefined;
  /** The user's work that would be in neither copy afterwards. */
  loses?: 'unmerged' | 'merged' | undefined;
}

/** A release takes the main copy, and the user's own work moves to the branch copy or stays there. */
export async function planPlacement(
  pkg: StagedPackage,
  { mode, refork, release: given }: PlacementRequest,
): Promise<Placement> {
  const { app_id: appId, app_version } = pkg;
  const release = given && { version: app_version || '0.0.0', ...given };
  const { mainPath, branchPath } = buildAppLayoutForBranchOps(appId);
  const hasMain = await exists(mainPath);
  const isInBranch = mode === 'branch' || (mode === 'stable-if-any' && !hasMain);
  if (!release || refork) {
    if (isInBranch) return { mode: 'branch', branchFrom: 'package', release };
    const replacesBranch = refork || !(await isRunnable(branchPath));
    return { mode: 'main', branchFrom: replacesBranch ? 'package' : undefined, release };
  }

  const [main, branch] = [await inspectCopy(appId, 'main'), await inspectCopy(appId, 'branch')];
  const isBranchInMain = branch.contentHash === main.contentHash;
  if (mode !== 'branch') {
    main.hasOwnWork ||= hasWorkBeyond(mainPath, pkg);
    branch.hasOwnWork ||= hasWorkBeyond(branchPath, pkg);
  }
  const hasBranchWork = branch.hasOwnWork && (await isRunnable(branchPath));
  if (mode === 'branch') {
    const loses = hasBranchWork && !isBranchInMain ? 'unmerged' : undefined;
    return { mode, branchFrom: 'package', release, loses };
  }
  if (!hasBranchWork && !isNewerImport(branchPath, release, isBranchInMain)) {
    if (isInBranch) return { mode: 'branch', branchFrom: 'package', release };
    return { mode: 'main', branchFrom: main.hasOwnWork ? 'main' : 'package', release };
  }
  const isKept = !main.hasOwnWork || isBranchInMain || (await isForkOfMain(appId));
  return { mode: 'main', release, loses: isKept ? undefined : 'merged' };
}

/**
 * Whether the package lacks what is in the copy: the user has published their own variant of the app, or
 * has imported it from somebody who had changed it.
 */
function hasWorkBeyond(copyDir: string, { variants = [] }: StagedPackage): boolean {
  const { variant_id, forked_from } = readLineage(copyDir);
  if (isPublishedHere(copyDir)) return variant_id !== undefined && variant_id !== variants[0];
  const isImport = readRelease(copyDir)?.source === 'import';
  return isImport && forked_from !== undefined && !variants.includes(variant_id);
}

/** Whether the user has imported a version above the release, and not merged it yet. */
function isNewerImport(branchPath: string, release: Release, isMerged: boolean): boolean {
  const branch = readRelease(branchPath);
  if (isMerged || branch?.source !== 'import') return false;
  return looseVersionGt(branch.version, release.version);
}

/** The copy whose version the app's saved state most likely belongs to. */
export async function findPreviousDir(
  appId: string,
  { branchFrom }: Placement,
): Promise<string | undefined> {
  const { mainPath, branchPath } = buildAppLayoutForBranchOps(appId);
  const isBranchReplaced = branchFrom === 'package';
  for (const folder of isBranchReplaced ? [branchPath, mainPath] : [mainPath, branchPath]) {
    if (await isRunnable(folder)) return folder;
  }
  return undefined;
}

/** A power failure can leave an empty page. */
export async function isRunnable(copyDir: string): Promise<boolean> {
  const manifest = readAnyManifest(copyDir);
  const page = manifest && resolveInside(copyDir, textOr(manifest.entry_html, 'index.html'));
  return page !== undefined && (await exists(page)) && (await stat(page)).size > 0;
}

/** Everything in `newDir` is flushed afterwards. */
export async function buildNewCopies(
  appId: string,
  stagingDir: string,
  newDir: string,
  placement: Placement,
): Promise<void> {
  const { mode, branchFrom, release } = placement;
  const { mainPath, branchPath } = buildAppLayoutForBranchOps(appId);
  const [newCopy, newBranch] = [join(newDir, mode), join(newDir, 'branch')];
  await moveOrCopy(stagingDir, newCopy);
  // Hashing needs the processor, while cloning and flushing wait for the disk.
  const hashing = release || mode === 'main' ? hashBothWays(newCopy) : undefined;
  // Awaited below, unless the disk fails first.
  hashing?.catch(() => {});
  const isCloned = mode === 'main' && branchFrom === 'package';
  if (isCloned) await atomicClone(newCopy, newBranch);
  if (branchFrom === 'main') await atomicClone(mainPath, newBranch);
  await flushTree(newDir);
  const hashes = await hashing;
  const predecessors = mode === 'main' ? [mainPath, branchPath] : [branchPath, mainPath];
  for (const copy of isCloned ? [newCopy, newBranch] : [newCopy]) {
    await (release
      ? writeRelease(copy, release, hashes?.authored)
      : continueRelease(predecessors, copy));
    await fsyncDir(copy);
  }
  await writeNewMeta(appId, newDir, placement, hashes?.comparable);
}

/**
 * Writes and flushes the `meta.json` that goes with the copies in `newDir`, unless the present one
 * still fits. `mainHash` is that of a new main copy.
 */
export async function writeNewMeta(
  appId: string,
  newDir: string,
  { mode, branchFrom, release }: Placement,
  mainHash: string | undefined,
): Promise<void> {
  const { appPath, mainPath } = buildAppLayoutForBranchOps(appId);
  const present = await loadMeta(appPath);
  const hasMain = mode === 'main' || (await exists(mainPath));
  // A release in the branch copy, or beside the user's work there, is no fork of the main copy.
  const losesBase = release !== undefined && present?.branchBaseHash !== undefined;
  const fits = present?.hasMain === hasMain && !present.in_progress_op && !losesBase;
  if (mode === 'branch' && fits) return;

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
  if (losesBase) meta.branchBaseHash = undefined;
  if (mode === 'main') {
    meta.mainHash = mainHash;
    if (branchFrom) Object.assign(meta, { branchBaseAt: now, branchReforkedAt: now });
    if (branchFrom === 'package') meta.branchBaseHash = mainHash;
  }
  await atomicWrite(join(newDir, META_FILENAME), JSON.stringify(meta, null, 2));
  await fsyncDir(newDir);
}
