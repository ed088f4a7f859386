// An authoring run that has passed all its gates ends by merging the new app. If the program quit
// just before that merge, the next start performs it.
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { buildAppLayoutForBranchOps, buildMergeOpsDeps } from '../app-branch/branch-deps.ts';
import { executeMerge } from '../app-branch/ops.ts';
import { isSafeId, listAppIds, setActiveAppMode } from '../app-home/app-paths.ts';
import { getDotFolder } from '../core/paths.ts';
import { getFileBroker } from '../file-broker/services.ts';
import { pushToShell } from '../ipc/push.ts';
import { appendAppBranchEvidenceEvent } from './branch-evidence.ts';
import { refreshInstalledAppWebContentsFromDisk } from './reload-app.ts';

/** Processes the apps sequentially; never throws. */
export async function recoverSealedBranchOnlySdkCreates(): Promise<void> {
  for (const appId of await listAppIds()) {
    const { branchPath, mainPath } = buildAppLayoutForBranchOps(appId);
    if (!existsSync(join(branchPath, 'index.html'))) continue;
    if (existsSync(join(mainPath, 'index.html'))) continue;
    const runId = await readSealedCreateRunId(appId);
    if (!runId) continue;
    await recover(appId, runId).catch((error) =>
      console.warn(`[app-branch] sealed create recovery failed appId=${appId}:`, error),
    );
  }
}

/** The id of the run that created the app, if it has passed all its gates. */
async function readSealedCreateRunId(appId: string): Promise<string | undefined> {
  if (!isSafeId(appId)) return undefined;
  try {
    const path = join(getDotFolder(), 'events', appId, 'run-state.json');
    const { state, runId } = JSON.parse(await readFile(path, 'utf8'));
    const isSealedCreate = state === 'Sealed' && isSafeId(runId) && runId.startsWith('create-run-');
    return isSealedCreate ? runId : undefined;
  } catch {
    return undefined;
  }
}

async function recover(appId: string, runId: string): Promise<void> {
  console.log(
    `[app-branch] recovering sealed branch-only SDK create appId=${appId} runId=${runId}`,
  );
  await getFileBroker().settle(appId);
  const result = await executeMerge(buildAppLayoutForBranchOps(appId), buildMergeOpsDeps(appId));
  if (!result.ok) {
    const reason = result.error?.message || 'merge failed';
    console.warn(`[app-branch] sealed create recovery failed appId=${appId}: ${reason}`);
    await appendAppBranchEvidenceEvent(appId, 'sealed_create_branch_recovery_failed', {
      runId,
      reason,
    });
    return;
  }
  setActiveAppMode(appId, 'main');
  const reloadedWebContents = await refreshInstalledAppWebContentsFromDisk(appId).catch(() => 0);
  await appendAppBranchEvidenceEvent(appId, 'sealed_create_branch_recovered', {
    runId,
    result,
    reloadedWebContents,
  });
  pushToShell('cli-app-installed', {
    appId,
    op: 'create',
    action: 'none',
    runId,
    installMode: 'main',
    activeMode: 'main',
  });
}
