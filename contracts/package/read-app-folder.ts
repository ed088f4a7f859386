// Node only.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type PackageFileMap, toPackageBlob } from './files.ts';
import { isRuntimeStripped } from './paths.ts';

/** The app's own files: no hidden files, links or run-time data. */
export function listAppFiles(folder: string, below = ''): string[] {
  return readdirSync(join(folder, below), { withFileTypes: true }).flatMap((entry) => {
    const path = below + entry.name;
    if (entry.name.startsWith('.')) return [];
    if (entry.isDirectory()) {
      return isRuntimeStripped(`${path}/`) ? [] : listAppFiles(folder, `${path}/`);
    }
    return entry.isFile() && !isRuntimeStripped(path) ? [path] : [];
  });
}

export function readAppFolder(folder: string): PackageFileMap {
  const blobs = listAppFiles(folder).map(
    (path) => [path, toPackageBlob(path, readFileSync(join(folder, path)))] as const,
  );
  return { files: new Map(blobs) };
}
