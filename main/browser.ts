// Launches the browser early, so that it starts up while the rest of the program loads.
import { join } from 'node:path';
import { launchBrowser } from '@kivostrell/desktop-runtime/launch';
import { APP_CONTENT_SCHEMES } from './app-content/schemes.ts';
import { getUserDataDir } from './core/paths.ts';
import { SHELL_SCHEME } from './core/shell-address.ts';

export const browserLaunch = launchBrowser({
  profileFolder: join(getUserDataDir(), 'web-profile'),
  schemes: [SHELL_SCHEME, ...APP_CONTENT_SCHEMES],
  headless: process.argv.includes('--headless'),
  browserPath: process.env.KIVOSTRELL_BROWSER || undefined,
});
