// Launches the browser early, so that it starts up while the rest of the program loads.
import { join } from 'node:path';
import { launchBrowser } from '@kivostrell/desktop-runtime/launch';
import { APP_CONTENT_SCHEMES } from './app-content/schemes.ts';
import { makeRoomForStart } from './core/disk-space.ts';
import { getUserDataDir, WEB_PROFILE_FOLDER } from './core/paths.ts';
import { SHELL_SCHEME_ORIGINS } from './core/shell-address.ts';
import { checkStateFiles } from './core/state-inventory.ts';
import { migrateFormerBrand } from './migrations/before-browser.ts';
import { readWindowState } from './shell-window/window-state.ts';

export const browserLaunch = launchBrowser({
  profileFolder: join(getUserDataDir(), WEB_PROFILE_FOLDER),
  async prepareProfile() {
    await makeRoomForStart();
    const { isBrowserProfileDamaged } = checkStateFiles();
    await migrateFormerBrand();
    return { isDamaged: isBrowserProfileDamaged, isDark: readWindowState()?.theme !== 'light' };
  },
  schemes: [SHELL_SCHEME_ORIGINS, ...APP_CONTENT_SCHEMES],
  headless: process.argv.includes('--headless'),
  browserPath: process.env.KIVOSTRELL_BROWSER || undefined,
});
