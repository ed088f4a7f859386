import { hash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { canonicalJson } from '../../../../contracts/canonical-json.ts';
import { readJsonRecord } from '../../../../contracts/package/app-dir-reader.ts';
import { listAppFiles } from '../../../../contracts/package/read-app-folder.ts';

export type FileHashes = Map<string, string>;

export const hashFiles = (dir: string): FileHashes =>
  new Map(listAppFiles(dir).map((path) => [path, hash('sha256', readFileSync(join(dir, path)))]));

export const holdSameApp = (dir: string, otherDir: string): boolean =>
  describeApp(dir) === describeApp(otherDir);

/** Equal for equal apps: an install formats the manifest anew, and adds the file list and lineage. */
export function describeApp(dir: string): string {
  const files = hashFiles(dir);
  files.delete('manifest.json');
  const { entries: _, meta: _lineage, ...manifest } = readJsonRecord(dir, 'manifest.json') ?? {};
  return canonicalJson([[...files].sort(), manifest]);
}
