import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, relative } from 'node:path';

export const getDownloadsFolder = () =>
  process.env.XDG_DOWNLOAD_DIR || findConfiguredFolder() || join(homedir(), 'Downloads');

/** On Linux the folder has a translated name, which the desktop environment records in a file. */
function findConfiguredFolder(): string | undefined {
  if (process.platform !== 'linux') return undefined;
  const configFolder = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
  try {
    const settings = readFileSync(join(configFolder, 'user-dirs.dirs'), 'utf8');
    const [, home, path = ''] = /^\s*XDG_DOWNLOAD_DIR="(\$HOME)?(\/.*)"\s*$/m.exec(settings) ?? [];
    const folder = home ? join(homedir(), path) : path;
    // The home folder itself stands for "none". The shell may open all files in the downloads folder.
    return relative(folder, homedir()) === '' ? undefined : folder;
  } catch {
    return undefined;
  }
}
