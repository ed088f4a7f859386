import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { META_FILENAME } from '../app-home/app-paths.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { retryableMv } from '../app-home/win-ebusy-retry.ts';
import { buildAppLayoutForBranchOps } from './branch-deps.ts';
import { executeRecovery } from './execute-recovery.ts';
import { initMeta } from './meta.ts';
import { planBootRecovery } from './recovery.ts';
import { reforkBranch } from './refork.ts';

/** Creates the app's branch folder, and its `meta.json` if missing. */
export function ensureAppBranchDir(appId: string): Promise<void> {
  return withContainerLock(appId, async () => {
    await restoreMissingBranch(appId);
    const { appPath, branchPath } = buildAppLayoutForBranchOps(appId);
    await mkdir(branchPath, { recursive: true });
    if (!existsSync(join(appPath, META_FILENAME))) await initMeta(appPath);
  });
}

/**
 * Forks the branch copy of an app that has only a stable one, as after a merge that ran out of disk
 * space. Without this an edit would begin with an empty app.
 */
export function restoreMissingBranch(appId: string): Promise<void> {
  return withContainerLock(appId, async () => {
    const layout = buildAppLayoutForBranchOps(appId);
    if (existsSync(layout.branchPath) || !existsSync(layout.mainPath)) return;
    const decision = await planBootRecovery(layout);
    if (decision.kind === 'redo_merge' || decision.kind === 'redo_discard') {
      await executeRecovery(layout, decision, { retryableMv });
    } else {
      await reforkBranch(layout, { move: retryableMv, ts: new Date().toISOString() });
    }
  });
}
