import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { CheckResult, UpdateSource } from '../../contracts/install/update-state.ts';
import { isText } from '../../contracts/records.ts';
import { getMainWindow } from '../core/main-window.ts';
import { getUserDataDir } from '../core/paths.ts';
import type { Disposer } from '../core/shutdown.ts';
import { pushToShell } from '../ipc/push.ts';
import { handle, handleOrReject } from '../ipc/registry.ts';
import { readCurrentUpdateState } from './installed-release.ts';
import { maybePromptUpdateForApp } from './launch-prompt.ts';
import { checkNow, startUpdateScheduler, stopUpdateScheduler } from './scheduler.ts';
import {
  deleteAppUpdateState,
  loadStore,
  recordInstall,
  recordInstallFromDir,
  recordSkip,
  STAGING_SUBDIR,
} from './update-store.ts';

export { createViewCompanion } from './launch-prompt.ts';

const SKIP_VERSION_RE = /^v?\d+(\.\d+){0,3}([-+][A-Za-z0-9.-]{1,32})?$/;
const MAX_VERSION_LENGTH = 64;

export function start(): void {
  handleOrReject('app-update:read', (request) =>
    isText(request?.app_id) ? subscriptions.read(request.app_id) : null,
  );
  handle('app-update:check-now', checkNow);
  handle('app-update:check-on-launch', (request) => {
    if (!isText(request?.app_id)) throw new Error('app_id required');
    return maybePromptUpdateForApp(getMainWindow(), request.app_id);
  });
  handle('app-update:install', async (request) => {
    if (!request?.update) throw new Error('missing update payload');
    const { remote_manifest: remote, ...update } = request.update;
    return (await import('./installer.ts')).downloadAndInstallUpdate({
      ...update,
      remote_app_id: remote?.id,
      expected_sha256: remote?.artifact_sha256,
    });
  });
  handle('app-update:skip', (request) => {
    const { app_id, version } = request ?? {};
    if (!isText(app_id) || !isText(version)) throw new Error('app_id and version required');
    if (version.length > MAX_VERSION_LENGTH || !SKIP_VERSION_RE.test(version)) {
      throw new Error('version is not a recognized version string');
    }
    recordSkip(getUserDataDir(), app_id, version);
    return { ok: true };
  });
}

export function startPolling(): Disposer {
  // A desktop that was killed during an update has left its package.
  rm(join(getUserDataDir(), STAGING_SUBDIR), { recursive: true, force: true }).catch(() => {});
  startUpdateScheduler({ onUpdatesAvailable: handleUpdatesAvailable });
  return stopUpdateScheduler;
}

function handleUpdatesAvailable(updates: CheckResult[]): void {
  pushToShell('app-update:available', updates);
  console.log(
    `[main] background poll surfaced ${updates.length} update(s); waiting for on-launch trigger`,
  );
}

/** This profile's update subscriptions, for main/wiring.ts. */
export const subscriptions = {
  list: () => loadStore(getUserDataDir()).apps,
  read: (appId: string) => readCurrentUpdateState(getUserDataDir(), appId),
  recordInstall: (appId: string, version: string, source: UpdateSource) =>
    recordInstall(getUserDataDir(), appId, version, source),
  recordInstallFromDir: (appId: string, folder: string) =>
    recordInstallFromDir(getUserDataDir(), appId, folder),
  remove: (appId: string) => deleteAppUpdateState(getUserDataDir(), appId),
};
