// Reacts to an install by the CLI bridge: picks the copy to show and tells the shell.
import { join } from 'node:path';
import type { AppInstalledNotice } from '../../contracts/ipc/app-files.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { readJsonRecord } from '../../contracts/package/app-dir-reader.ts';
import { buildAppLayoutForBranchOps, buildMergeOpsDeps } from '../app-branch/branch-deps.ts';
import { executeMerge } from '../app-branch/ops.ts';
import { inspectAppLayout } from '../app-home/app-layout.ts';
import {
  type AppMode,
  getActiveAppMode,
  isSafeId,
  sanitizeAppId,
  setActiveAppMode,
} from '../app-home/app-paths.ts';
import { resolveIncomingPreview } from '../app-home/incoming-previews.ts';
import { getStagingRoot } from '../core/paths.ts';
import { refreshAppTools } from '../install/refresh-tools.ts';
import { pushToShell } from '../ipc/push.ts';

export interface CliInstallOpts {
  /** False keeps the shell from bringing the app to the front. */
  focus?: boolean;
  /** The authoring run that produced the package. */
  runId?: string;
  installMode?: AppMode;
}

/**
 * Whether the update of an authoring run leaves the page alone that the user is working with. The
 * shell switches to the branch copy itself if the app's editor is open.
 */
export const keepsMainShown = (appId: string, { installMode, runId }: CliInstallOpts): boolean =>
  installMode === 'branch' &&
  runId !== undefined &&
  getActiveAppMode(appId) === 'main' &&
  inspectAppLayout(appId).hasMainIndex &&
  // A preview is no copy of the user's, and has to give way.
  !resolveIncomingPreview(appId);

const pendingAutoMerges = new Set<string>();

/** Never throws, and doesn't wait for the merge that it may start. */
export function handleCliInstall(
  appId: string,
  op: 'create' | 'update',
  { focus, runId: givenRunId, installMode }: CliInstallOpts = {},
): void {
  const runId = isSafeId(givenRunId) ? givenRunId : readStagingRunId(appId);
  const staysOnMain = op === 'update' && keepsMainShown(appId, { installMode, runId: givenRunId });
  const activeMode = staysOnMain
    ? 'main'
    : chooseActiveModeAfterInstall(op, { installMode, runId });
  setActiveAppMode(appId, activeMode);
  // The install has registered those of the package, which nobody but the editor may run yet.
  if (staysOnMain) void refreshAppTools(appId);
  const action = focus === false ? 'none' : 'focus';
  const notice: AppInstalledNotice = { appId, op, action, runId, installMode, activeMode };

  // An authoring run promotes its app itself once its gates have passed; nothing else would.
  if (op === 'create' && activeMode === 'branch' && !isCreateRun(runId)) void autoMerge(notice);

  const subject = `[cli-bridge] App ${op}: ${appId}`;
  if (runId) console.log(`${subject} runId=${runId} — notifying renderer (action=${action})`);
  else {
    console.warn(
      `${subject} has no staging runId — notifying renderer without runId (action=${action})`,
    );
  }
  pushToShell('cli-app-installed', notice);
}

function chooseActiveModeAfterInstall(
  op: 'create' | 'update',
  { installMode, runId }: CliInstallOpts,
): AppMode {
  return installMode ?? (op === 'update' || isCreateRun(runId) ? 'branch' : 'main');
}

const isCreateRun = (runId?: string) => runId?.startsWith('create-run-') ?? false;

function readStagingRunId(appId: string): string | undefined {
  if (!isSafeId(appId)) return undefined;
  try {
    const runId = readJsonRecord(join(getStagingRoot(), appId), '.run-meta.json')?.runId;
    return isSafeId(runId) ? runId : undefined;
  } catch {
    return undefined;
  }
}

async function autoMerge(notice: AppInstalledNotice): Promise<void> {
  const appId = sanitizeAppId(notice.appId);
  if (pendingAutoMerges.has(appId)) return;
  pendingAutoMerges.add(appId);
  try {
    const result = await executeMerge(buildAppLayoutForBranchOps(appId), buildMergeOpsDeps(appId));
    if (!result.ok) throw new Error(result.error?.message ?? 'unknown');
    console.log(`[cli-bridge] ✅ Auto-merged branch→main for create: ${appId}`);
    setActiveAppMode(appId, 'main');
    pushToShell('cli-app-installed', { ...notice, appId, installMode: 'main', activeMode: 'main' });
  } catch (error) {
    console.warn(`[cli-bridge] auto-merge failed for ${appId}: ${messageOf(error)}`);
  } finally {
    pendingAutoMerges.delete(appId);
  }
}
