// Where and how this copy of the program is installed.
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isPackaged } from '../core/packaged.ts';

export const BUNDLE_ID = 'me.kivostrell.desktop';
export const SHIPIT_CACHE_DIR_NAME = `${BUNDLE_ID}.ShipIt`;
const UPDATER_CACHE_DIR_NAME = 'kivostrell-updater';

export const isMacPackagedApp = () => process.platform === 'darwin' && isPackaged();

/** The `.app` folder that holds the running executable. */
export const getAppBundlePath = () => /^(.*?\.app)\/Contents\//.exec(process.execPath)?.[1] ?? null;

/** Elsewhere, macOS may run the program from a read-only copy. Other platforms have no such rule. */
export const isRunningFromApplicationsFolder = () =>
  process.platform !== 'darwin' || Boolean(getAppBundlePath()?.startsWith('/Applications/'));

export const getUpdaterCacheFolder = () => join(getCachesFolder(), UPDATER_CACHE_DIR_NAME);
export const getShipItCacheFolder = () => join(getCachesFolder(), SHIPIT_CACHE_DIR_NAME);

function getCachesFolder(): string {
  const { platform, env } = process;
  if (platform === 'darwin') return join(homedir(), 'Library', 'Caches');
  if (platform === 'win32') return env.LOCALAPPDATA || join(homedir(), 'AppData', 'Local');
  return env.XDG_CACHE_HOME || join(homedir(), '.cache');
}
