// Whole-folder operations of the installer.
import { copyFile, mkdir, open, readdir, rename, rm } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { mapConcurrently } from '../../contracts/map-concurrently.ts';
import { atomicClone, fsyncDir } from '../app-home/atomic-mv.ts';
import { kindOf } from '../app-home/copy-folder.ts';

export function removeTree(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true, maxRetries: 3 });
}

/** The names in a folder; none if it is missing. */
export function listNames(folder: string): Promise<string[]> {
  return readdir(folder).catch((error) => (error.code === 'ENOENT' ? [] : Promise.reject(error)));
}

/** Regular files and folders below `root`, as sorted relative paths with "/". */
export async function listTree(root: string): Promise<{ files: string[]; folders: string[] }> {
  const entries = await readdir(root, { recursive: true, withFileTypes: true });
  const pathsOf = (kind: 'file' | 'folder') =>
    entries
      .filter((entry) => kindOf(entry) === kind)
      .map((entry) => toPosix(relative(root, join(entry.parentPath, entry.name))))
      .sort();
  return { files: pathsOf('file'), folders: pathsOf('folder') };
}

const toPosix = (path: string) =>
  process.platform === 'win32' ? path.replaceAll('\\', '/') : path;

/** Makes everything below `root` survive a power loss. */
export async function flushTree(root: string): Promise<void> {
  const { files, folders } = await listTree(root);
  await mapConcurrently(files, async (path) => {
    // Windows flushes only a handle that was opened for writing.
    const file = await open(join(root, path), process.platform === 'win32' ? 'r+' : 'r');
    try {
      await file.sync();
    } finally {
      await file.close();
    }
  });
  await mapConcurrently(['', ...folders], (path) => fsyncDir(join(root, path)));
}

/** Renames, or copies if the target is on another disk; the caller removes what is left. */
export async function moveOrCopy(source: string, target: string): Promise<void> {
  try {
    await rename(source, target);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    await atomicClone(source, target);
  }
}

/** Makes `target` hold exactly the folders and regular files of `source`, without replacing it. */
export async function syncDirContents(source: string, target: string): Promise<void> {
  await mkdir(target, { recursive: true });
  const entries = await readdir(source, { withFileTypes: true });
  const wanted = new Map(entries.map((entry) => [entry.name, kindOf(entry)]));
  for (const entry of await readdir(target, { withFileTypes: true })) {
    if (wanted.get(entry.name) !== kindOf(entry)) await removeTree(join(target, entry.name));
  }
  for (const [name, kind] of wanted) {
    if (kind === 'folder') await syncDirContents(join(source, name), join(target, name));
    else if (kind === 'file') await copyFile(join(source, name), join(target, name));
  }
}
