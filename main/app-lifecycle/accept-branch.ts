import { buildAppLayoutForBranchOps, buildMergeOpsDeps } from '../app-branch/branch-deps.ts';
import { executeMerge } from '../app-branch/ops.ts';
import { setActiveAppMode } from '../app-home/app-paths.ts';
import { stopAppWork } from '../app-home/app-work.ts';
import { clearIncomingPreview } from '../app-home/incoming-previews.ts';
import { refreshAppTools } from '../install/refresh-tools.ts';

/**
 * The user has asked for the version in the branch copy, so it is the app from now on: also after a
 * restart, and for those with whom it is shared. One that may not take the place of the stable copy is
 * shown until the program ends, and waits to be merged. True if the app has tools.
 */
export async function acceptBranch(appId: string, mayBeStable: boolean): Promise<boolean> {
  clearIncomingPreview(appId);
  setActiveAppMode(appId, mayBeStable && (await merge(appId)) ? 'main' : 'branch');
  return refreshAppTools(appId);
}

async function merge(appId: string): Promise<boolean> {
  const { ok, error } = await executeMerge(buildAppLayoutForBranchOps(appId), {
    ...buildMergeOpsDeps(appId),
    gracefulFlushWorker: (stoppedId) => stopAppWork(stoppedId, 'merge'),
  });
  if (!ok) console.warn(`[app-branch] ${appId} keeps its stable copy: ${error?.message}`);
  return ok;
}
