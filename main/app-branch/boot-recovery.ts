// Restores every app to a consistent state at start-up, however the previous process ended.
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isTemporaryName } from '@kivostrell/node-kit/atomic-write';
import { mapConcurrently } from '../../contracts/map-concurrently.ts';
import { inspectAppLayout } from '../app-home/app-layout.ts';
import { listAppIds, META_FILENAME } from '../app-home/app-paths.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { retryableMv } from '../app-home/win-ebusy-retry.ts';
import { buildAppLayoutForBranchOps, buildMergeOpsDeps } from './branch-deps.ts';
import { executeRecovery } from './execute-recovery.ts';
import { loadMeta, META_SCHEMA_VERSION, writeMeta } from './meta.ts';
import { type BranchOpsLayout, planBootRecovery } from './recovery.ts';
import { listTrashEntries, removeUnfinished, TRASH_DIR_NAME } from './trash-gc.ts';

export interface RecoveredApp {
  appId: string;
  /** False if manual intervention is needed. */
  isSettled: boolean;
  what: string;
}

/**
 * Finishes interrupted merges and discards and rebuilds lost metadata. `settleFiles` resolves one
 * app's interrupted writes. A failure in one app never stops the others.
 */
export async function recoverInterruptedBranchOperations(
  settleFiles: (appId: string) => Promise<void> = async () => {},
): Promise<RecoveredApp[]> {
  // The window waits for this, so several apps are checked at once.
  const results = await mapConcurrently(await listAppIds(), async (appId) => {
    try {
      const what = await withContainerLock(appId, () => recoverApp(appId, settleFiles));
      return what ? [{ appId, isSettled: true, what }] : [];
    } catch (error) {
      return [{ appId, isSettled: false, what: (error as Error).message }];
    }
  });
  const recovered = results.flat();
  for (const { appId, what } of recovered) console.warn(`[app-branch] ${appId}: ${what}`);
  return recovered;
}

/** Returns a description of the repair, or undefined if none was needed. */
async function recoverApp(
  appId: string,
  settleFiles: (appId: string) => Promise<void>,
): Promise<string | undefined> {
  const layout = buildAppLayoutForBranchOps(appId);
  // Must come first: a half-applied batch of writes must not be merged.
  await settleFiles(appId);
  const names = await readdir(layout.appPath);
  if (names.includes(TRASH_DIR_NAME)) await removeUnfinished(layout.trashPath);
  await removeTemporaryMetaFiles(layout.appPath, names);
  const meta = await loadMeta(layout.appPath);
  if (!meta) return rebuildMeta(appId, layout);

  const decision = meta.in_progress_op && (await planBootRecovery(layout));
  if (!decision || decision.kind === 'idle') return undefined;
  await executeRecovery(layout, decision, buildMergeOpsDeps(appId));
  const type = meta.in_progress_op?.type;
  return decision.kind === 'clear'
    ? `dropped a ${type} that had changed nothing yet`
    : `finished an interrupted ${type}`;
}

/** Safe because `meta.json` is only written under the container lock, which the caller holds. */
async function removeTemporaryMetaFiles(appPath: string, names: string[]): Promise<void> {
  for (const name of names) {
    const isTemporary = name.startsWith(META_FILENAME) && isTemporaryName(name);
    if (isTemporary) await rm(join(appPath, name), { force: true });
  }
}

/** Rebuilds a missing `meta.json` from the app's folders. Legacy layouts are left alone. */
async function rebuildMeta(appId: string, layout: BranchOpsLayout): Promise<string | undefined> {
  const { hasMainIndex, hasBranchIndex } = inspectAppLayout(appId);
  if (!hasMainIndex && !hasBranchIndex) return undefined;
  const hasMain = hasMainIndex || (await restoreMainFromTrash(layout));
  await writeMeta(layout.appPath, {
    schemaVersion: META_SCHEMA_VERSION,
    hasMain,
    branchCreatedAt: new Date().toISOString(),
  });
  if (!hasBranchIndex) {
    await executeRecovery(layout, { kind: 'redo_merge', fromStep: 3 }, buildMergeOpsDeps(appId));
  }
  return 'wrote its lost record anew';
}

/** The stable copy is only ever missing while a merge replaces it. */
async function restoreMainFromTrash({ mainPath, trashPath }: BranchOpsLayout): Promise<boolean> {
  const stable = (await listTrashEntries(trashPath)).find(({ kind }) => kind === 'main');
  if (stable) await retryableMv(stable.path, mainPath);
  return stable !== undefined;
}
