// Copies an app's folder completely or not at all, and restores the folder from such a copy.
import { constants } from 'node:fs';
import { copyFile, mkdir, open, readdir, readFile, readlink, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { renameWithRetry } from '@kivostrell/node-kit/atomic-write';
import {
  copyFolder,
  copyLink,
  kindOf,
  runConcurrently,
  type SkipRule,
  type Work,
} from '../../app-home/copy-folder.ts';

interface TreeChanges {
  /** Files written by the restore, relative to the folder, with "/" separators. */
  written: string[];
  deleted: string[];
}

/** Every copied file has been flushed to disk when this resolves. */
export async function copyTree(source: string, target: string, skips: SkipRule): Promise<void> {
  await copyFolder(source, target, copyFlushed, skips);
}

/** Restores the live folder from the saved one, touching only what differs. */
export async function restoreTree(
  saved: string,
  live: string,
  skips: SkipRule,
): Promise<TreeChanges> {
  const changes: TreeChanges = { written: [], deleted: [] };
  const files: Work[] = [];
  await restoreFolder(saved, live, '', skips, changes, files);
  await runConcurrently(files);
  const written = new Set(changes.written);
  return { ...changes, deleted: changes.deleted.filter((name) => !written.has(name)) };
}

async function restoreFolder(
  saved: string,
  live: string,
  prefix: string,
  skips: SkipRule,
  changes: TreeChanges,
  files: Work[],
): Promise<void> {
  const savedEntries = await readdir(saved, { withFileTypes: true });
  const savedKinds = new Map(savedEntries.map((entry) => [entry.name, kindOf(entry)]));
  const kept = new Set<string>();
  await mkdir(live, { recursive: true });
  for (const entry of await readdir(live, { withFileTypes: true })) {
    if (skips(entry.name, prefix === '')) continue;
    const isWanted = savedKinds.get(entry.name) === kindOf(entry);
    // Snapshots never contain sockets, so a live socket is kept unless something replaces it.
    if (isWanted || (kindOf(entry) === 'other' && !savedKinds.has(entry.name))) {
      kept.add(entry.name);
      continue;
    }
    const path = join(live, entry.name);
    const name = prefix + entry.name;
    changes.deleted.push(...(entry.isDirectory() ? await listFiles(path, `${name}/`) : [name]));
    await rm(path, { recursive: true });
  }

  for (const [name, kind] of savedKinds) {
    const from = join(saved, name);
    const to = join(live, name);
    if (kind === 'folder') {
      await restoreFolder(from, to, `${prefix}${name}/`, skips, changes, files);
    } else if (kind === 'link') {
      if (kept.has(name) && (await readlink(to)) === (await readlink(from))) continue;
      await rm(to, { force: true });
      await copyLink(from, to);
    } else if (kind === 'file') {
      files.push(async () => {
        if (kept.has(name) && (await isSameFile(from, to))) return;
        // Copy and rename, so that neither a reader nor a crash sees a partial file.
        const temporary = `${to}.restoring`;
        await copyFlushed(from, temporary);
        await renameWithRetry(temporary, to);
        changes.written.push(prefix + name);
      });
    }
  }
}

async function listFiles(folder: string, prefix: string): Promise<string[]> {
  const files: string[] = [];
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const name = prefix + entry.name;
    if (entry.isDirectory()) files.push(...(await listFiles(join(folder, entry.name), `${name}/`)));
    else files.push(name);
  }
  return files;
}

/** Copies a file and flushes it to disk. */
async function copyFlushed(from: string, to: string): Promise<void> {
  await copyFile(from, to, constants.COPYFILE_FICLONE);
  // Windows can only flush files opened for writing, which fails for read-only files.
  if (process.platform === 'win32') return;
  const file = await open(to, 'r');
  try {
    await file.datasync();
  } finally {
    await file.close();
  }
}

async function isSameFile(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all([stat(one), stat(other)]);
  if (first.size !== second.size || first.mode !== second.mode) return false;
  return (await readFile(one)).equals(await readFile(other));
}
