// Finds errors that would keep an app from being installed, so that its agent can fix them first.
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { parseManifest, withFileList } from '../../contracts/package/file-list.ts';
import { type PackageBlob, toPackageBlob } from '../../contracts/package/files.ts';
import { findPackageProblems } from '../../contracts/package/find-problems.ts';
import { listAppFiles } from '../../contracts/package/read-app-folder.ts';

const maxTextBytes = 5_000_000;

export async function findAppErrors(folder: string): Promise<string[]> {
  const files = new Map<string, PackageBlob>();
  for (const path of listAppFiles(folder)) files.set(path, await readBlob(join(folder, path)));
  // Legacy apps use another manifest format, and migrating it is not the agent's job.
  const isOlder = parseManifest(files.get('manifest.json'))?.schema_version !== 2;
  if (isOlder && files.has('kivo.json')) return [];
  const problems = findPackageProblems(withFileList({ files }, dummyHash), dummyHash);
  return problems.map(({ path, message }) => `${path}: ${message}`);
}

/** For binary files only their presence matters. */
async function readBlob(path: string): Promise<PackageBlob> {
  const { size } = await stat(path);
  if (size > maxTextBytes) return { kind: 'binary', content: new Uint8Array() };
  return toPackageBlob(path, await readFile(path));
}

/** The file list is generated from the files themselves, so a dummy hash always matches. */
const dummyHash = () => '0'.repeat(64);
