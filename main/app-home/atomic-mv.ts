// Durable moves and clones of app copies: every rename is followed by an fsync of the source and
// destination folders, so that it survives a power loss.
import { statSync, utimesSync } from 'node:fs';
import { constants, copyFile, open, rename } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { copyFolder } from './copy-folder.ts';

/** Moves a file or folder on one volume; the destination must not exist. */
export type AtomicMvFn = (source: string, destination: string) => Promise<void>;

/**
 * Flushes a folder's entries to disk. A no-op on Windows, which journals them and has no such call.
 */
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

/** Synchronous, since both files' metadata is still cached and needs no disk access. */
function copyTimes(source: string, destination: string): void {
  const { atimeMs, mtimeMs } = statSync(source);
  // Adding half a millisecond keeps rounding to seconds from changing the whole milliseconds.
  utimesSync(destination, atimeMs / 1000, (Math.floor(mtimeMs) + 0.5) / 1000);
}
