// Where downloaded programs are, below the user data folder.
import { join } from 'node:path';
import { getUserDataDir } from '../../core/paths.ts';

export const runtimesRoot = () => join(getUserDataDir(), 'runtimes');
export const hostBinariesRoot = () => join(getUserDataDir(), 'host-binaries');
export const appDownloadsRoot = () => join(getUserDataDir(), 'runtimes-app');
export const appDownloadsDir = (appId: string) => join(appDownloadsRoot(), safeName(appId));

export const safeName = (name: string) => name.replace(/[^\w.-]|^\.(?=\.?$)/g, '_');

export const executableName = (name: string) =>
  process.platform === 'win32' && !name.endsWith('.exe') ? `${name}.exe` : name;
