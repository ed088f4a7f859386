// Handles the shell's requests about an app's branch and stable copies.
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type {
  AppBranchState,
  AppMode,
  BranchOperationReply,
  SwitchModeReply,
} from '../../contracts/ipc/branch.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { buildAppLayoutForBranchOps, buildMergeOpsDeps } from '../app-branch/branch-deps.ts';
import {
  type BranchFreshness,
  findReplacedVersion,
  getAppBranchFreshnessState,
  mergeReplacesOwnWork,
} from '../app-branch/freshness.ts';
import { hashComparableAppFiles } from '../app-branch/hash.ts';
import { executeDiscard, executeMerge } from '../app-branch/ops.ts';
import { inspectAppLayout } from '../app-home/app-layout.ts';
import {
  getActiveAppMode,
  getAppContainerDir,
  META_FILENAME,
  resolveAppDir,
  sanitizeAppId,
  setActiveAppMode,
} from '../app-home/app-paths.ts';
import { stopAppWork } from '../app-home/app-work.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { clearIncomingPreview } from '../app-home/incoming-previews.ts';
import { getFileBroker } from '../file-broker/services.ts';
import { isRunnable } from '../install/new-copies.ts';
import { refreshAppTools } from '../install/refresh-tools.ts';
import { handleOrReject } from '../ipc/registry.ts';
import { appendAppBranchEvidenceEvent } from './branch-evidence.ts';
import { refreshInstalledAppWebContentsFromDisk } from './reload-app.ts';

export function registerAppBranchIPC(): void {
  // An id that consists only of dots is invalid.
  handleOrReject('app:get-mode', (appId) =>
    isText(appId) && /[^.]/.test(appId) ? getAppBranchState(appId) : null,
  );
  handleOrReject('app:switch-mode', switchAppMode);
  handleOrReject('app:merge-branch', (appId) => runBranchOperation('merge', appId));
  handleOrReject('app:discard-branch', (appId) => runBranchOperation('discard', appId));
}

/** Side effect: the mode that it returns becomes the active one. */
export function getAppBranchState(appId: string): Promise<AppBranchState> {
  const id = sanitizeAppId(appId);
  // Take the lock: in the middle of a merge the app would look broken.
  return withContainerLock(id, async () => {
    const { layout, hasMainIndex } = inspectAppLayout(id);
    const meta = await readMainState(id);
    const hasMain = meta?.hasMain === true || hasMainIndex || layout === 'legacy-root';
    const freshness = hasMain ? await compareWithMain(id, meta) : await inspectBranch(id);

    const active = getActiveAppMode(id);
    const shown = freshness.branchStatus === 'dirty' ? active : 'main';
    const mode = hasMain ? shown : 'branch';
    if (mode !== active) setActiveAppMode(id, mode);
    const isMergeable = hasMain && freshness.branchStatus === 'dirty';
    const mergeReplacesWork = isMergeable && (await mergeReplacesOwnWork(id));
    const mergeReplacesVersion = isMergeable ? findReplacedVersion(id) : undefined;
    return {
      ...{ mode, hasMain, ...freshness },
      ...(mergeReplacesWork && { mergeReplacesWork }),
      ...(mergeReplacesVersion && { mergeReplacesVersion }),
    };
  });
}

async function switchAppMode(appId: string, mode: AppMode): Promise<SwitchModeReply> {
  if (!isText(appId)) return { ok: false, reason: 'invalid appId' };
  if (mode !== 'main' && mode !== 'branch') return { ok: false, reason: 'invalid mode' };
  const id = sanitizeAppId(appId);
  const clearedIncomingPreview = clearIncomingPreview(id);
  if (getActiveAppMode(id) === mode && !clearedIncomingPreview) return { ok: true, noop: true };

  setActiveAppMode(id, mode);
  await refreshAppTools(id);
  try {
    await refreshInstalledAppWebContentsFromDisk(id);
  } catch (error) {
    const reason = (error as Error).message || 'reload failed';
    console.warn(`[app-branch] switch to ${mode} failed for ${id}: ${reason}`);
    return { ok: false, reason };
  }
  const note = clearedIncomingPreview ? ' and left the incoming preview' : '';
  console.log(`[app-branch] ${id} switched to ${mode}${note}`);
  return { ok: true, clearedIncomingPreview };
}

async function runBranchOperation(
  kind: 'merge' | 'discard',
  appId: string,
): Promise<BranchOperationReply> {
  if (!isText(appId)) return { ok: false, reason: 'invalid appId' };
  const id = sanitizeAppId(appId);
  const fail = async (reason: string, details?: { thrown: true }) => {
    console.warn(`[app-branch] ${kind} failed for ${id}: ${reason}`);
    await appendAppBranchEvidenceEvent(id, `${kind}_failed`, { reason, ...details });
    return { ok: false, reason } as const;
  };
  try {
    // A half-applied batch of the agent's writes must not become the stable copy.
    await getFileBroker().settle(id);
    if (await replacesOnlyRunnableCopy(kind, id)) {
      return await fail(
        kind === 'merge'
          ? 'the branch copy is damaged. Discard it to repair it'
          : 'the stable copy is damaged. Merge the branch to repair it',
      );
    }
    const execute = kind === 'merge' ? executeMerge : executeDiscard;
    const result = await execute(buildAppLayoutForBranchOps(id), {
      ...buildMergeOpsDeps(id),
      gracefulFlushWorker: (stoppedId) => stopAppWork(stoppedId, kind),
    });
    if (!result.ok) return await fail(result.error?.message || `${kind} failed`);

    setActiveAppMode(id, 'main');
    await refreshAppTools(id);
    const reloadedWebContents = await refreshInstalledAppWebContentsFromDisk(id);
    const evidenceRef = await appendAppBranchEvidenceEvent(id, `${kind}_completed`, {
      result,
      reloadedWebContents,
    });
    return { ok: true, evidenceRef, reloadedWebContents };
  } catch (error) {
    return fail((error as Error).message, { thrown: true });
  }
}

/** False if the copy to be kept is absent: an interrupted operation may have set it aside. */
async function replacesOnlyRunnableCopy(kind: 'merge' | 'discard', id: string): Promise<boolean> {
  const [main, branch] = [resolveAppDir(id, 'main'), resolveAppDir(id, 'branch')];
  const [kept, replaced] = kind === 'merge' ? [branch, main] : [main, branch];
  return existsSync(kept) && !(await isRunnable(kept)) && isRunnable(replaced);
}

interface MainState {
  hasMain: boolean;
  branchBaseHash?: unknown;
}

/**
 * The stored metadata, unless a crash or manual edit corrupted its fields about the stable copy.
 */
async function readMainState(id: string): Promise<MainState | undefined> {
  try {
    const path = join(getAppContainerDir(id), META_FILENAME);
    const meta: unknown = JSON.parse(await readFile(path, 'utf8'));
    if (isRecord(meta) && typeof meta.hasMain === 'boolean')
      return { ...meta, hasMain: meta.hasMain };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
      console.warn(`[app-branch] cannot read the record of ${id}: ${(error as Error).message}`);
    }
  }
  return undefined;
}

async function compareWithMain(id: string, meta: MainState | undefined): Promise<BranchFreshness> {
  try {
    return await getAppBranchFreshnessState(id, meta);
  } catch (error) {
    const reason = (error as Error).message;
    console.warn(`[app-branch] compare main/branch failed for ${id}: ${reason}`);
    return { hasBranchChanges: false, branchStatus: 'unknown' };
  }
}

async function inspectBranch(id: string): Promise<Omit<AppBranchState, 'mode' | 'hasMain'>> {
  try {
    if (await hashComparableAppFiles(resolveAppDir(id))) {
      return { hasBranchChanges: true, branchStatus: 'branch-only' };
    }
  } catch (error) {
    const reason = (error as Error).message;
    console.warn(`[app-branch] branch-only state check failed for ${id}: ${reason}`);
  }
  return { hasBranchChanges: false, branchStatus: 'unknown' };
}
