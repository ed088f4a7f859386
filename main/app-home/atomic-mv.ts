// Moves and copies of whole app copies that a power loss cannot undo: every rename is followed by a
// flush of the folders that gained and lost the entry.
import { statSync, utimesSync } from 'node:fs';
import { constants, copyFile, open, rename } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { copyFolder } from './copy-folder.ts';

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
  const folders = await copyFolder(source, destination, async (from, to) => {
    await copyFile(from, to, constants.COPYFILE_FICLONE);
    copyTimes(from, to);
  });
  for (const path of folders) copyTimes(join(source, path), join(destination, path));
  await fsyncDir(dirname(destination));
}

/** Both have just been in use, so this touches memory and not the disk. */
function copyTimes(source: string, destination: string): void {
  const { atimeMs, mtimeMs } = statSync(source);
  // Half a millisecond keeps the whole milliseconds the same when seconds are rounded.
  utimesSync(destination, atimeMs / 1000, (Math.floor(mtimeMs) + 0.5) / 1000);
}
