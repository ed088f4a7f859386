// Moves and copies of whole app copies that a power loss cannot undo: every rename is followed by a
// flush of the folders that gained and lost the entry.
import { statSync, utimesSync } from 'node:fs';
import {
  constants,
  copyFile,
  mkdir,
  open,
  readdir,
  readlink,
  rename,
  rm,
  symlink,
} from 'node:fs/promises';
import { dirname, join } from 'node:path';

/** Moves a file or folder on one volume; the destination must not exist. */
export type AtomicMvFn = (source: string, destination: string) => Promise<void>;

/** Brings a folder's entries to the disk. Windows journals them and offers no such flush. */
export async function fsyncDir(folder: string): Promise<void> {
  if (process.platform === 'win32') return;
  const handle = await open(folder, 'r');
  try {
    await handle.sync();
  } finally {
    await handle.close().catch(() => {});
  }
}

export async function atomicMv(source: string, destination: string): Promise<void> {
  await rename(source, destination);
  const [from, to] = [dirname(source), dirname(destination)];
  await fsyncDir(to);
  if (from !== to) await fsyncDir(from);
}

/**
 * Copies a folder with everything below it; shares blocks where the file system can. Modification
 * times carry over. A failure leaves what was copied so far.
 */
export async function atomicClone(source: string, destination: string): Promise<void> {
  const files: string[] = [];
  const folders: string[] = [];
  await cloneFolder(source, destination, '', files, folders);
  await inParallel(files, async (path) => {
    await copyFile(join(source, path), join(destination, path), constants.COPYFILE_FICLONE);
    copyTimes(join(source, path), join(destination, path));
  });
  for (const path of folders) copyTimes(join(source, path), join(destination, path));
  await fsyncDir(dirname(destination));
}

/** Makes the folders and links below `path`; collects the folders and the files to copy. */
async function cloneFolder(
  source: string,
  destination: string,
  path: string,
  files: string[],
  folders: string[],
): Promise<void> {
  folders.push(path);
  const entries = await readdir(join(source, path), { withFileTypes: true });
  await mkdir(join(destination, path), { recursive: true });
  for (const entry of entries) {
    const entryPath = join(path, entry.name);
    if (entry.isDirectory()) {
      await cloneFolder(source, destination, entryPath, files, folders);
    } else if (entry.isSymbolicLink()) {
      // As it stands: a relative link goes on pointing into its own copy.
      await rm(join(destination, entryPath), { force: true });
      await symlink(await readlink(join(source, entryPath)), join(destination, entryPath));
    } else if (entry.isFile()) {
      files.push(entryPath);
    }
  }
}

/** Both have just been in use, so this touches memory and not the disk. */
function copyTimes(source: string, destination: string): void {
  const { atimeMs, mtimeMs } = statSync(source);
  // Half a millisecond keeps the whole milliseconds the same when seconds are rounded.
  utimesSync(destination, atimeMs / 1000, (Math.floor(mtimeMs) + 0.5) / 1000);
}

async function inParallel<T>(items: T[], work: (item: T) => Promise<void>): Promise<void> {
  const queue = items.values();
  const failures: unknown[] = [];
  const worker = async () => {
    for (const item of queue) {
      if (failures.length > 0) return;
      await work(item).catch((error) => failures.push(error));
    }
  };
  await Promise.all(Array.from({ length: 16 }, worker));
  if (failures.length > 0) throw failures[0];
}
