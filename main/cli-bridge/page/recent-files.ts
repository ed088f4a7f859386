import { readdir, stat } from 'node:fs/promises';
import { join, posix } from 'node:path';
import type { RuntimeSnapshot } from '../../../contracts/cli-bridge/runtime.ts';

const MAX_DEPTH = 3;
const MAX_SCANNED = 1_000;
const MAX_REPORTED = 40;

export async function listRecentFiles(root: string) {
  const files: RuntimeSnapshot['install']['recentFiles'] = [];
  const folders = [{ folder: '', depth: 0 }];
  for (const { folder, depth } of folders) {
    if (files.length > MAX_SCANNED) break;
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
    const visits = entries.map(async (entry) => {
      if (entry.name === 'node_modules' || entry.name === '.DS_Store') return;
      const path = posix.join(folder, entry.name);
      if (entry.isDirectory() && depth < MAX_DEPTH)
        folders.push({ folder: path, depth: depth + 1 });
      const stats = entry.isFile() && (await stat(join(root, path)).catch(() => undefined));
      if (stats) files.push({ path, size: stats.size, mtimeMs: stats.mtimeMs });
    });
    await Promise.all(visits);
  }
  return files.sort((a, b) => b.mtimeMs - a.mtimeMs).slice(0, MAX_REPORTED);
}
