// Names, sizes and times of a folder's files, within bounds. Contents are never read.
import { type Dirent, readdirSync, type Stats, statSync } from 'node:fs';
import { join } from 'node:path';

export interface FileEntry {
  path: string;
  size: number;
  mtimeMs: number;
}

/** Null if there is no folder to look at. A folder that does not exist yet is empty. */
export type FileSnapshot = ReadonlyMap<string, FileEntry> | null;

export interface FileDiff {
  added: FileEntry[];
  changed: (FileEntry & { beforeSize: number })[];
  removed: { path: string; beforeSize: number; mtimeMs: number }[];
}

const skippedNames = new Set(['node_modules', '.git', '.DS_Store']);
const maxRecentFiles = 24;
const maxDiffEntries = 40;

export const listRecentFiles = (root: string | null, maxDepth: number): FileEntry[] =>
  root ? newest(walk(root, maxDepth, 500), maxRecentFiles) : [];

export const fileSnapshot = (root: string | null): FileSnapshot =>
  root ? new Map(walk(root, 3, 2000).map((file) => [file.path, file])) : null;

export function diffSnapshots(before: FileSnapshot, after: FileSnapshot): FileDiff {
  if (!before || !after) return { added: [], changed: [], removed: [] };
  const added = [...after.values()].filter(({ path }) => !before.has(path));
  const changed = [...after.values()].flatMap(({ path, size, mtimeMs }) => {
    const old = before.get(path);
    const hasChanged = old && (old.size !== size || old.mtimeMs !== mtimeMs);
    return hasChanged ? { path, beforeSize: old.size, size, mtimeMs } : [];
  });
  const removed = [...before.values()]
    .filter(({ path }) => !after.has(path))
    .map(({ path, size, mtimeMs }) => ({ path, beforeSize: size, mtimeMs }));
  return {
    added: newest(added, maxDiffEntries),
    changed: newest(changed, maxDiffEntries),
    removed: newest(removed, maxDiffEntries),
  };
}

export function statOrUndefined(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

/** Enters no further folder once it has more than `maxFiles`. */
function walk(root: string, maxDepth: number, maxFiles: number): FileEntry[] {
  const files: FileEntry[] = [];
  const visit = (folder: string, depth: number) => {
    if (depth > maxDepth || files.length > maxFiles) return;
    for (const entry of listEntries(join(root, folder))) {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) {
        visit(path, depth + 1);
        continue;
      }
      const stats = statOrUndefined(join(root, path));
      if (stats) files.push({ path, size: stats.size, mtimeMs: stats.mtimeMs });
    }
  };
  visit('', 0);
  return files;
}

function listEntries(folder: string): Dirent[] {
  try {
    const entries = readdirSync(folder, { withFileTypes: true });
    return entries.filter(({ name }) => !skippedNames.has(name));
  } catch {
    return [];
  }
}

const newest = <Entry extends { mtimeMs: number }>(entries: Entry[], count: number) =>
  entries.toSorted((a, b) => b.mtimeMs - a.mtimeMs).slice(0, count);
