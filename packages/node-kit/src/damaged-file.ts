// A damaged file is kept, so that the next write doesn't destroy what is left of it.
import { existsSync, renameSync } from 'node:fs';

export const damagedCopyPath = (path: string) => `${path}.damaged-${Date.now()}`;

/** Renames a file or a database, and returns its new path. */
export function setAside(path: string): string {
  const copyPath = damagedCopyPath(path);
  // The journal of a database goes first: it must never meet the new file.
  for (const suffix of ['-wal', '-shm', '']) {
    if (existsSync(path + suffix)) renameSync(path + suffix, copyPath + suffix);
  }
  return copyPath;
}
