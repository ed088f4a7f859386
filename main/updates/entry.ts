import { getAppVersion } from '../core/app-version.ts';
import { lazy } from '../core/lazy.ts';
import { isPackaged } from '../core/packaged.ts';
import type { Disposer } from '../core/shutdown.ts';
import { handle, handleOrReject, receive } from '../ipc/registry.ts';
import {
  getUpdateChannel,
  readBetaChannelPref,
  writeBetaChannelPref,
} from './channel-preference.ts';
import { isMacPackagedApp } from './installation.ts';

/** The shell window renders first. */
const FIRST_CHECK_DELAY_MS = 3000;

const controller = lazy(async () => {
  const [{ UpdateController }, { createUpdateClient }] = await Promise.all([
    import('./controller.ts'),
    import('./update-client.ts'),
  ]);
  return new UpdateController(createUpdateClient());
});

export function start(): Disposer {
  handleOrReject('get-app-version', getAppVersion);
  handleOrReject('get-pending-update', () => controller.current?.pendingVersion ?? null);
  handleOrReject(
    'get-update-state',
    () =>
      controller.current?.state ?? { progress: null, pendingVersion: null, manualMigration: null },
  );
  handle('check-update', async () =>
    isPackaged()
      ? (await controller.load()).checkManually()
      : { ok: false, dev: true, error: 'dev mode' },
  );
  receive('install-update', () => void controller.current?.quitAndInstall());
  handle('download-manual-installer', async () => {
    const state = (await controller.current?.migration.downloadInstaller()) ?? null;
    return { ok: state !== null, state };
  });
  handle('open-downloaded-manual-installer', async () => ({
    ok: true,
    state: await (await controller.load()).migration.openInstaller(),
  }));
  handle('clear-bad-update-cache', async () => {
    await (await controller.load()).clearPending('manual-clear-bad-update-cache');
    return { ok: true };
  });
  handleOrReject('update-channel:get', () => ({ beta: readBetaChannelPref() }));
  handleOrReject('update-channel:set', (preference) => {
    writeBetaChannelPref(preference?.beta);
    return { ok: true, beta: readBetaChannelPref(), channel: getUpdateChannel() };
  });
  return () => controller.current?.installOnQuit();
}

export function scheduleFirstCheck(): Disposer | undefined {
  if (!isPackaged()) return undefined;
  const check = async () => (await controller.load()).checkAtStart();
  const timer = setTimeout(
    () => check().catch((error) => console.warn('[updater] checkForUpdates failed:', error)),
    FIRST_CHECK_DELAY_MS,
  );
  return () => clearTimeout(timer);
}

export async function recoverInterruptedUpdate(): Promise<void> {
  if (!isMacPackagedApp()) return;
  await (await import('./mac/recovery.ts')).maybeRecoverPendingShipItInstallOnStartup();
}

export const findDesktopUpdate = () => controller.current;
