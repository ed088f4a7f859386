import { readdir, readFile } from 'node:fs/promises';
import { join, posix } from 'node:path';
import { clamp } from './http.ts';

const DEFAULT_MAX_MEMORY_FILES = 50;
const MAX_MEMORY_FILES_CAP = 200;

/** The notes in an app's memory folder. Breadth first, so the index survives a low limit. */
export async function readAppMemorySnapshot(root: string, maxFiles = DEFAULT_MAX_MEMORY_FILES) {
  const limit = clamp(Math.floor(maxFiles), 1, MAX_MEMORY_FILES_CAP);
  const texts = new Map<string, string>();
  const folders = [''];
  for (const folder of folders) {
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
    for (const entry of entries.sort((a, b) => a.name.localeCompare(b.name))) {
      if (texts.size >= limit) break;
      // A symbolic link is neither a directory nor a file here, so none is followed.
      const path = posix.join(folder, entry.name);
      if (entry.isDirectory()) folders.push(path);
      if (!entry.isFile() || !/\.(md|json)$/.test(path)) continue;
      const text = await readFile(join(root, path), 'utf8').catch(() => undefined);
      if (text !== undefined) texts.set(path, text);
    }
  }
  const files = [...texts.keys()].sort((a, b) => a.localeCompare(b));
  return { files, content: Object.fromEntries(texts) };
}
