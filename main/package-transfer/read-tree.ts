// Reads one of an app's source folders as text, for the shell's static scan.
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { READ_TREE_TRUNCATED_KEY } from '../../contracts/ipc/package-transfer.ts';
import { resolveAppDir, sanitizeAppId, sanitizeRelativePath } from '../app-home/app-paths.ts';
import { packageTransferPorts } from './ports.ts';

const READ_TREE_MAX_FILES = 500;
const READ_TREE_MAX_DEPTH = 16;
const sourceFolders = ['code', 'spec', 'assets', 'icons', 'locales', 'pages'];

/** Leaves out hidden files and links. A prefix outside the source folders gives an empty result. */
export async function readTree(appId: string, path: string): Promise<Record<string, string>> {
  const id = sanitizeAppId(appId);
  const prefix = sanitizeRelativePath(path);
  if (!prefix || !sourceFolders.includes(prefix.split('/')[0] ?? '')) return {};
  const root = packageTransferPorts.resolveStagingMount(id) ?? resolveAppDir(id);
  const paths: string[] = [];
  let isTruncated = false;

  async function walk(folder: string, depth: number): Promise<void> {
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      if (entry.name.startsWith('.')) continue;
      const isTooDeep = entry.isDirectory() && depth === READ_TREE_MAX_DEPTH;
      if (isTooDeep || paths.length === READ_TREE_MAX_FILES) isTruncated = true;
      else if (entry.isDirectory()) await walk(`${folder}/${entry.name}`, depth + 1);
      else if (entry.isFile()) paths.push(`${folder}/${entry.name}`);
    }
  }
  await walk(prefix, 0);

  const tree: Record<string, string> = {};
  for (const file of paths) {
    const text = await readFile(join(root, file), 'utf8').catch(() => undefined);
    if (text !== undefined) tree[file] = text;
  }
  if (!isTruncated) return tree;
  console.warn(
    `[kivo-io-ipc] read-tree truncated at ${paths.length}/${READ_TREE_MAX_FILES} files for ${id}:${prefix} (depth cap ${READ_TREE_MAX_DEPTH})`,
  );
  return { ...tree, [READ_TREE_TRUNCATED_KEY]: '1' };
}
