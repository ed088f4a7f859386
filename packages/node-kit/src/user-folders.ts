// The user's own folders. On many systems they have translated names, or lie in a synchronised folder.
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, relative } from 'node:path';

const folders = {
  desktop: { setting: 'XDG_DESKTOP_DIR', names: ['Desktop', '桌面'] },
  documents: { setting: 'XDG_DOCUMENTS_DIR', names: ['Documents', '文档'] },
  downloads: { setting: 'XDG_DOWNLOAD_DIR', names: ['Downloads'] },
  pictures: { setting: 'XDG_PICTURES_DIR', names: ['Pictures', '图片'] },
} as const;

/** The path with the home folder in place of its `~`. */
export const expandHome = (path: string): string => path.replace(/^~(?=$|[/\\])/, homedir);

export function findUserFolder(folder: keyof typeof folders): string {
  const { setting, names } = folders[folder];
  const chosen = process.env[setting] || readDesktopSetting(setting);
  if (chosen) return chosen;
  const inHome = join(homedir(), names[0]);
  return existsSync(inHome) ? inHome : (findSynchronised(names) ?? inHome);
}

/** Where a document is after everything was copied to a new computer, or for another user name. */
export function findMovedDocument(path: string): string | undefined {
  const name = path.split(/[/\\]/).at(-1) ?? '';
  const moved = join(findUserFolder('documents'), name);
  return !existsSync(path.slice(0, -name.length)) && existsSync(moved) ? moved : undefined;
}

/** Desktop environments of Linux record the translated names in a file. */
function readDesktopSetting(setting: string): string | undefined {
  if (process.platform !== 'linux') return undefined;
  const configFolder = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
  try {
    const settings = readFileSync(join(configFolder, 'user-dirs.dirs'), 'utf8');
    const line = new RegExp(`^\\s*${setting}="(\\$HOME)?(/.*)"\\s*$`, 'm');
    const [, home, path = ''] = line.exec(settings) ?? [];
    const folder = home ? join(homedir(), path) : path;
    // The home folder itself stands for "none". The shell may open all files in these folders.
    return relative(folder, homedir()) === '' ? undefined : folder;
  } catch {
    return undefined;
  }
}

/** Windows moves some of these folders into OneDrive unless the user refuses. */
function findSynchronised(names: readonly string[]): string | undefined {
  const { OneDrive: root } = process.env;
  if (!root) return undefined;
  return names.map((name) => join(root, name)).find((path) => existsSync(path));
}
