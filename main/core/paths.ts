// The two roots of everything that the program keeps on disk.
import { chmodSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

const folderSettings = [
  'KIVOSTRELL_USER_DATA_DIR',
  'KIVOSTRELL_APPS_ROOT',
  'KIVOSTRELL_STAGING_ROOT',
] as const;

/** Call before anything else uses the folders. Throws if one cannot be created. */
export function preparePaths(): void {
  for (const name of folderSettings) {
    const folder = process.env[name];
    // Child processes inherit the setting, but start in other folders.
    if (folder) process.env[name] = resolve(folder);
  }
  // They hold conversations and keys, which are not for the computer's other accounts.
  for (const folder of [getUserDataDir(), getDotFolder()]) {
    mkdirSync(folder, { recursive: true });
    chmodSync(folder, 0o700);
  }
}

/** Read again at each call, so that a test can set its own folder. */
export function getUserDataDir(): string {
  return process.env.KIVOSTRELL_USER_DATA_DIR || join(applicationDataFolder(), 'KivoStrell');
}

/** The browser's profile, inside the user data folder. */
export const WEB_PROFILE_FOLDER = 'web-profile';

/** What the browser itself has stored there. */
export const getBrowserProfileDir = () => join(getUserDataDir(), WEB_PROFILE_FOLDER, 'Default');

/** `~/.kivostrell`: caches, secrets of apps and staging workspaces. */
export function getDotFolder(): string {
  return join(homedir(), '.kivostrell');
}

/** Where packages are unpacked, and apps are authored, before they are installed. */
export function getStagingRoot(): string {
  return process.env.KIVOSTRELL_STAGING_ROOT || join(getDotFolder(), 'staging');
}

function applicationDataFolder(): string {
  const home = homedir();
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support');
  if (process.platform === 'win32') return process.env.APPDATA || join(home, 'AppData', 'Roaming');
  return process.env.XDG_CONFIG_HOME || join(home, '.config');
}
