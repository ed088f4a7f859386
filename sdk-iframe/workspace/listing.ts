import { readdirSync, statSync } from 'node:fs';
import { join, posix } from 'node:path';

const skippedFolders = new Set(['.git', 'node_modules']);

/** "path:size" of a workspace's files, bounded in depth and number, for a failure report. */
export function walkTree(root: string): string[] {
  const lines: string[] = [];
  const visit = (folder: string, depth: number) => {
    for (const entry of listOrEmpty(join(root, folder))) {
      const path = posix.join(folder, entry.name);
      if (!entry.isDirectory()) lines.push(`${path}:${sizeOf(join(root, path))}`);
      else if (!skippedFolders.has(entry.name) && depth < 4 && lines.length <= 200) {
        visit(path, depth + 1);
      }
    }
  };
  visit('', 0);
  return lines;
}

function listOrEmpty(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

function sizeOf(path: string): number {
  try {
    return statSync(path).size;
  } catch {
    return -1;
  }
}
