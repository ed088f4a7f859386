// The production dependencies of merge, discard and recovery.
import { join } from 'node:path';
import {
  APP_BRANCH_SUBDIR,
  APP_MAIN_SUBDIR,
  getAppContainerDir,
  sanitizeAppId,
} from '../app-home/app-paths.ts';
import { retryableMv } from '../app-home/win-ebusy-retry.ts';
import type { MergeOpsDeps } from './ops.ts';
import type { BranchOpsLayout } from './recovery.ts';
import { DEFAULT_MAX_BYTES, DEFAULT_MAX_ENTRIES, runTrashGC, TRASH_DIR_NAME } from './trash-gc.ts';

export function buildAppLayoutForBranchOps(appId: string): BranchOpsLayout {
  const appPath = getAppContainerDir(appId);
  return {
    appPath,
    mainPath: join(appPath, APP_MAIN_SUBDIR),
    branchPath: join(appPath, APP_BRANCH_SUBDIR),
    trashPath: join(appPath, TRASH_DIR_NAME),
  };
}

export function buildMergeOpsDeps(appId: string): MergeOpsDeps {
  return {
    appId: sanitizeAppId(appId),
    retryableMv,
    runTrashGC: (trashPath) =>
      runTrashGC(trashPath, { maxEntries: DEFAULT_MAX_ENTRIES, maxBytes: DEFAULT_MAX_BYTES }),
  };
}
