import { hash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { listAppFiles } from '../../../../contracts/package/read-app-folder.ts';

export type FileHashes = Map<string, string>;

export const hashFiles = (dir: string): FileHashes =>
  new Map(listAppFiles(dir).map((path) => [path, hash('sha256', readFileSync(join(dir, path)))]));
