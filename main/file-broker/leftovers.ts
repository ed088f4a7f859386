// A process that ends while it writes leaves its temporary file behind. In an app's copy that file
// would be merged and published with the app.
import { readdir, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { temporaryFileTime } from '@kivostrell/node-kit/atomic-write';

/** Keeps files newer than `startedAt`, which may still be being written. */
export async function removeLeftovers(
  folder: string,
  { startedAt, recursive }: { startedAt: number; recursive: boolean },
): Promise<void> {
  const entries = await readdir(folder, { recursive, withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    const begunAt = temporaryFileTime(entry.name);
    if (entry.isFile() && begunAt !== undefined && begunAt <= startedAt) {
      await rm(join(entry.parentPath, entry.name), { force: true }).catch(() => {});
    }
  }
}

/** Removes the folder and its subfolders, except those that contain files. */
export async function removeEmptyFolders(folder: string): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    if (entry.isDirectory()) await removeEmptyFolders(join(folder, entry.name));
  }
  await rmdir(folder).catch(() => {});
}
