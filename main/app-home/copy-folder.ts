import type { Dirent } from 'node:fs';
import { mkdir, readdir, readlink, stat, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { mapConcurrently } from '../../contracts/map-concurrently.ts';

/** Decides which entries to skip; the rule may differ for the top folder. */
export type SkipRule = (name: string, isAtTop: boolean) => boolean;

export type Work = () => Promise<void>;

const maxConcurrency = 64;

/**
 * Copies a folder to a target that does not exist yet, each file with `copyFile`. Links keep their
 * target, so a relative one points into the copy; sockets and devices are skipped. One unreadable
 * entry fails the whole copy. Returns the relative paths of the copied folders.
 */
export async function copyFolder(
  source: string,
  target: string,
  copyFile: (from: string, to: string) => Promise<void>,
  skips: SkipRule = () => false,
): Promise<string[]> {
  const folders = [''];
  const files: Work[] = [];
  // The list grows during the iteration.
  for (const folder of folders) {
    const entries = await readdir(join(source, folder), { withFileTypes: true });
    await mkdir(join(target, folder), { recursive: true });
    for (const entry of entries) {
      if (skips(entry.name, folder === '')) continue;
      const path = join(folder, entry.name);
      const [from, to] = [join(source, path), join(target, path)];
      const kind = kindOf(entry);
      if (kind === 'folder') folders.push(path);
      else if (kind === 'link') await copyLink(from, to);
      else if (kind === 'file') files.push(() => copyFile(from, to));
    }
  }
  await runConcurrently(files);
  return folders;
}

/** On Windows anybody may create a junction, but hardly anybody another link to a folder. */
export async function copyLink(from: string, to: string): Promise<void> {
  const target = await stat(from).catch(() => undefined);
  await symlink(await readlink(from), to, target?.isDirectory() ? 'junction' : 'file');
}

/** Runs tasks concurrently, since the disk flushes many files almost as fast as one. */
export async function runConcurrently(works: Work[]): Promise<void> {
  await mapConcurrently(works, (work) => work(), maxConcurrency);
}

export function kindOf(entry: Dirent): 'folder' | 'link' | 'file' | 'other' {
  if (entry.isDirectory()) return 'folder';
  if (entry.isSymbolicLink()) return 'link';
  return entry.isFile() ? 'file' : 'other';
}
