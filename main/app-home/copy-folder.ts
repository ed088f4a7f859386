import type { Dirent } from 'node:fs';
import { mkdir, readdir, readlink, symlink } from 'node:fs/promises';
import { join } from 'node:path';

/** Says which entries are left alone; the top folder may have more of them. */
export type SkipRule = (name: string, isAtTop: boolean) => boolean;

export type Work = () => Promise<void>;

const mostAtOnce = 64;

/**
 * Copies a folder that does not exist yet at its target, each file by `copyFile`. Links stay links
 * with the same target, so a relative one points into the copy; sockets and devices are no content.
 * One unreadable entry fails the whole copy. Answers the folders in it, relative to its top.
 */
export async function copyFolder(
  source: string,
  target: string,
  copyFile: (from: string, to: string) => Promise<void>,
  skips: SkipRule = () => false,
): Promise<string[]> {
  const folders = [''];
  const files: Work[] = [];
  // Grows while it is walked through.
  for (const folder of folders) {
    const entries = await readdir(join(source, folder), { withFileTypes: true });
    await mkdir(join(target, folder), { recursive: true });
    for (const entry of entries) {
      if (skips(entry.name, folder === '')) continue;
      const path = join(folder, entry.name);
      const [from, to] = [join(source, path), join(target, path)];
      const kind = kindOf(entry);
      if (kind === 'folder') folders.push(path);
      else if (kind === 'link') await symlink(await readlink(from), to);
      else if (kind === 'file') files.push(() => copyFile(from, to));
    }
  }
  await doSideBySide(files);
  return folders;
}

/**
 * The disk flushes many files in nearly the time of one. After a failure the others still end, so
 * that nothing writes any more once this has thrown.
 */
export async function doSideBySide(works: Work[]): Promise<void> {
  const left = works.values();
  const workers = Array.from({ length: mostAtOnce }, async () => {
    for (const work of left) await work();
  });
  const outcomes = await Promise.allSettled(workers);
  const failed = outcomes.find((outcome) => outcome.status === 'rejected');
  if (failed) throw failed.reason;
}

export function kindOf(entry: Dirent): 'folder' | 'link' | 'file' | 'other' {
  if (entry.isDirectory()) return 'folder';
  if (entry.isSymbolicLink()) return 'link';
  return entry.isFile() ? 'file' : 'other';
}
