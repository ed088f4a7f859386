import { buildAppLayoutForBranchOps, buildMergeOpsDeps } from '../app-branch/branch-deps.ts';
import { executeMerge } from '../app-branch/ops.ts';
import { inspectAppLayout } from '../app-home/app-layout.ts';
import { setActiveAppMode } from '../app-home/app-paths.ts';
import { stopAppWork } from '../app-home/app-work.ts';
import { clearIncomingPreview } from '../app-home/incoming-previews.ts';
import { refreshAppTools } from '../install/refresh-tools.ts';

interface AcceptedBranch {
  hasTools: boolean;
  /** The stable copy is another version, and goes on being the app until the user merges. */
  isWaiting: boolean;
}

/**
 * The user has asked for the version in the branch copy, so it is the app from now on: also after a
 * restart, and for those with whom it is shared. One that may not take the place of the stable copy
 * waits to be merged.
 */
export async function acceptBranch(appId: string, mayBeStable: boolean): Promise<AcceptedBranch> {
  clearIncomingPreview(appId);
  const isMerged = mayBeStable && (await merge(appId));
  const hasMain = inspectAppLayout(appId).hasMainIndex;
  setActiveAppMode(appId, isMerged || hasMain ? 'main' : 'branch');
  return { hasTools: await refreshAppTools(appId), isWaiting: hasMain && !isMerged };
}

/** Shows the version in the branch copy until it is accepted or the program ends. */
export async function previewBranch(appId: string): Promise<AcceptedBranch> {
  clearIncomingPreview(appId);
  setActiveAppMode(appId, 'branch');
  return { hasTools: await refreshAppTools(appId), isWaiting: false };
}

async function merge(appId: string): Promise<boolean> {
  const { ok, error } = await executeMerge(buildAppLayoutForBranchOps(appId), {
    ...buildMergeOpsDeps(appId),
    gracefulFlushWorker: (stoppedId) => stopAppWork(stoppedId, 'merge'),
  });
  if (!ok) console.warn(`[app-branch] ${appId} keeps its stable copy: ${error?.message}`);
  return ok;
}
