// Node only.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type PackageFileMap, toPackageBlob } from '../package/files.ts';
import { listAppFiles } from '../package/read-app-folder.ts';

/** The files of an app folder that the static checks read. */
export function readCode(folder: string): PackageFileMap {
  const paths = listAppFiles(folder).filter((path) =>
    /\.(?:m?js|json|html?|svg|xml|txt)$/.test(path),
  );
  return {
    files: new Map(
      paths.map((path) => [path, toPackageBlob(path, readFileSync(join(folder, path)))]),
    ),
  };
}
