// A script that outlives the program, and runs ShipIt itself if the hand-off has changed nothing.
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  SHIPIT_PATH,
  SHIPIT_STATE_FILE,
} from '@kivostrell/desktop-runtime/updates/bundle-installer';
import { systemTools } from '@kivostrell/node-kit/system-tools';
import { messageOf } from '../../../contracts/message-of.ts';
import {
  getAppBundlePath,
  getShipItCacheFolder,
  isMacPackagedApp,
  SHIPIT_CACHE_DIR_NAME,
} from '../installation.ts';

/** Returns whether the script runs. */
export function armShipItDirectFallback(version: string): boolean {
  const bundle = isMacPackagedApp() && getAppBundlePath();
  if (!bundle) return false;
  try {
    const cache = getShipItCacheFolder();
    const script = join(cache, 'kivostrell-shipit-fallback.sh');
    const log = join(cache, 'kivostrell-shipit-fallback.log');
    mkdirSync(cache, { recursive: true });
    // A copy, because the bundle is replaced while the script runs.
    writeFileSync(script, readFileSync(new URL('./fallback.sh', import.meta.url)), { mode: 0o700 });
    chmodSync(script, 0o700);
    systemTools.startDetached('/bin/sh', [
      script,
      `${process.pid}`,
      join(bundle, SHIPIT_PATH),
      SHIPIT_CACHE_DIR_NAME,
      join(cache, SHIPIT_STATE_FILE),
      bundle,
      version,
      log,
    ]);
    console.log(`[updater] ShipIt direct fallback armed for ${version}; log=${log}`);
    return true;
  } catch (error) {
    console.warn('[updater] failed to arm ShipIt direct fallback (continuing):', messageOf(error));
    return false;
  }
}
