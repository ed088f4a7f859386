// At start-up: gives an install that was staged but not finished one more try.
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { SHIPIT_STATE_FILE } from '@kivostrell/desktop-runtime/updates/bundle-installer';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { messageOf } from '../../../contracts/message-of.ts';
import { bootLog } from '../../core/boot-diagnostics.ts';
import { getDesktop } from '../../core/desktop.ts';
import { getUserDataDir } from '../../core/paths.ts';
import { readTextIfThere } from '../../core/read-text.ts';
import { getAppBundlePath, getShipItCacheFolder } from '../installation.ts';
import { isNewerVersion } from '../version.ts';
import { maybeCleanShipItCache } from './clean-up.ts';
import { armShipItDirectFallback } from './direct-fallback.ts';
import { readBundleValue, readPlistValue } from './identity.ts';

/** Returns whether the program is quitting for the install. */
export async function maybeRecoverPendingShipItInstallOnStartup(): Promise<boolean> {
  try {
    await maybeCleanShipItCache();
    const version = await findRecoverablePendingShipItVersion();
    // Once per version: an installer that keeps failing must not lock the user out.
    const attemptFile = join(getUserDataDir(), 'update-recovery-version');
    if (!version || (await readTextIfThere(attemptFile)) === version) return false;
    await atomicWrite(attemptFile, version);
    console.warn(
      `[updater] recoverable pending ShipIt install detected for ${version}; arming fallback and exiting`,
    );
    bootLog(`recoverable pending ShipIt install detected - target=${version}`, 'WARN');
    if (!armShipItDirectFallback(version)) return false;
    void getDesktop().quit();
    return true;
  } catch (error) {
    console.warn('[updater] startup ShipIt recovery probe failed (non-fatal):', messageOf(error));
    return false;
  }
}

async function findRecoverablePendingShipItVersion(): Promise<string | undefined> {
  const cache = getShipItCacheFolder();
  const state = join(cache, SHIPIT_STATE_FILE);
  if (!existsSync(state)) return undefined;
  const readPath = async (key: string) => {
    const url = URL.parse((await readPlistValue(state, key)) ?? '');
    return url?.protocol === 'file:' ? resolve(fileURLToPath(url)) : undefined;
  };
  const [target, update] = await Promise.all(['targetBundleURL', 'updateBundleURL'].map(readPath));
  if (target !== getAppBundlePath() || !update?.startsWith(`${cache}/`)) return undefined;
  const version = await readBundleValue(update, 'CFBundleShortVersionString');
  return version && isNewerVersion(version) ? version : undefined;
}
