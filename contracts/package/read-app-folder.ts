// For programs that have a disk; everything else in this folder loads in a page too.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type PackageBlob, type PackageFileMap, toPackageBlob } from './files.ts';
import { isRuntimeStripped } from './paths.ts';

/** What packing this folder would pack: no hidden files, no links, nothing that the app left there. */
export function readAppFolder(folder: string): PackageFileMap {
  const files = new Map<string, PackageBlob>();
  const read = (below: string) => {
    for (const entry of readdirSync(join(folder, below), { withFileTypes: true })) {
      const path = below + entry.name;
      if (entry.name.startsWith('.')) continue;
      if (entry.isDirectory() && !isRuntimeStripped(`${path}/`)) read(`${path}/`);
      if (!entry.isFile() || isRuntimeStripped(path)) continue;
      files.set(path, toPackageBlob(path, readFileSync(join(folder, path))));
    }
  };
  read('');
  return { files };
}
