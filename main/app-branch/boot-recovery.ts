// Brings every app back in order at the start, whatever the last run was doing when it ended.
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isTemporaryName } from '@kivostrell/node-kit/atomic-write';
import { inspectAppLayout } from '../app-home/app-layout.ts';
import { listAppIds, META_FILENAME } from '../app-home/app-paths.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { retryableMv } from '../app-home/win-ebusy-retry.ts';
import { buildAppLayoutForBranchOps, buildMergeOpsDeps } from './branch-deps.ts';
import { executeRecovery } from './execute-recovery.ts';
import { loadMeta, META_SCHEMA_VERSION, writeMeta } from './meta.ts';
import { type BranchOpsLayout, planBootRecovery } from './recovery.ts';
import { listTrashEntries, removeUnfinished } from './trash-gc.ts';

export interface RecoveredApp {
  appId: string;
  /** False when a person must look. */
  isSettled: boolean;
  what: string;
}

/**
 * Finishes merges and discards that were cut short and writes lost records anew. `settleFiles` ends
 * half-done writes into one app's files. One app's trouble never stops the others.
 */
export async function recoverInterruptedBranchOperations(
  settleFiles: (appId: string) => Promise<void> = async () => {},
): Promise<RecoveredApp[]> {
  const recovered: RecoveredApp[] = [];
  for (const appId of await listAppIds()) {
    try {
      const what = await withContainerLock(appId, () => recoverApp(appId, settleFiles));
      if (what) recovered.push({ appId, isSettled: true, what });
    } catch (error) {
      recovered.push({ appId, isSettled: false, what: (error as Error).message });
    }
  }
  for (const { appId, what } of recovered) console.warn(`[app-branch] ${appId}: ${what}`);
  return recovered;
}

/** Says what it did, if there was something to do. */
async function recoverApp(
  appId: string,
  settleFiles: (appId: string) => Promise<void>,
): Promise<string | undefined> {
  const layout = buildAppLayoutForBranchOps(appId);
  // First of all: half a batch of writes must not be merged.
  await settleFiles(appId);
  await removeUnfinished(layout.trashPath);
  await removeHalfWrittenRecords(layout.appPath);
  const meta = await loadMeta(layout.appPath);
  if (!meta) return rebuildRecord(appId, layout);

  const decision = await planBootRecovery(layout);
  if (decision.kind === 'idle') return undefined;
  await executeRecovery(layout, decision, buildMergeOpsDeps(appId));
  const type = meta.in_progress_op?.type;
  return decision.kind === 'clear'
    ? `dropped a ${type} that had changed nothing yet`
    : `finished an interrupted ${type}`;
}

/** Records are only written under the container's lock, which the caller holds. */
async function removeHalfWrittenRecords(appPath: string): Promise<void> {
  for (const name of await readdir(appPath)) {
    const isHalf = name.startsWith(META_FILENAME) && isTemporaryName(name);
    if (isHalf) await rm(join(appPath, name), { force: true });
  }
}

/** Without its record an app is what its folders show. Older forms of containers are left alone. */
async function rebuildRecord(appId: string, layout: BranchOpsLayout): Promise<string | undefined> {
  const { hasMainIndex, hasBranchIndex } = inspectAppLayout(appId);
  if (!hasMainIndex && !hasBranchIndex) return undefined;
  const hasMain = hasMainIndex || (await takeMainFromTrash(layout));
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

/** The stable copy is only ever away from its place while a merge replaces it. */
async function takeMainFromTrash({ mainPath, trashPath }: BranchOpsLayout): Promise<boolean> {
  const stable = (await listTrashEntries(trashPath)).find(({ kind }) => kind === 'main');
  if (stable) await retryableMv(stable.path, mainPath);
  return stable !== undefined;
}
