// Older versions kept an app's files directly in its container, beside its logs and visitors' data.
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { readJsonRecord } from '../../contracts/package/app-dir-reader.ts';
import { isRuntimeStripped } from '../../contracts/package/paths.ts';
import { isRecord, isText, listOf } from '../../contracts/records.ts';

const appEntries = new Set([
  ...['index.html', 'manifest.json', 'manifest.v2.json', 'kivo.json', 'handlers.json'],
  ...['dna.json', 'dna.db', 'dna.db-wal', 'dna.db-shm', 'setup.json', 'devlog.json'],
  ...['code', 'spec', 'icons', 'data', 'uploads', 'cache', 'logs', 'assets'],
]);

/** Whether an entry at the root of a flat container belongs in the app's main copy, by its name alone. */
export const isFlatAppEntry = (name: string) => appEntries.has(name);

/** These belong to the container, even if a page names them. */
const containerEntries = ['main', 'branch', 'incoming', 'meta.json', 'session.json'];
const codeFile = /\.(?:html?|css|[cm]?js)$/i;
const foldersWithoutCode = ['data', 'uploads', 'cache', 'logs', 'node_modules'];

/**
 * The root entries that are the app's: those with a usual name, and whatever its code loads or its
 * manifest lists. A file comes after the ones that it loads, and the page is last, so that an
 * interrupted move can be continued.
 */
export async function findFlatAppEntries(containerDir: string): Promise<string[]> {
  const names = await readdir(containerDir);
  const found = names.filter((name) => isFlatAppEntry(name) && name !== 'index.html').sort();
  if (names.includes('index.html')) found.unshift('index.html');
  const others = new Set(
    names.filter(
      (name) =>
        !found.includes(name) &&
        !name.startsWith('.') &&
        !containerEntries.includes(name) &&
        !isRuntimeStripped(name) &&
        !isRuntimeStripped(`${name}/`),
    ),
  );
  const take = (name: string) => others.delete(name) && found.push(name);

  const manifest = readJsonRecord(containerDir, 'manifest.json') ?? {};
  for (const entry of listOf(manifest.entries)) {
    if (isRecord(entry) && isText(entry.path)) take(entry.path.split('/')[0] ?? '');
  }
  // The list grows during the iteration.
  for (const name of found) {
    if (others.size === 0) break;
    for (const code of await readCode(containerDir, name)) {
      for (const other of [...others]) if (mentions(code, other)) take(other);
    }
  }
  return found.reverse();
}

async function readCode(containerDir: string, name: string): Promise<string[]> {
  if (foldersWithoutCode.includes(name)) return [];
  const path = join(containerDir, name);
  const files = codeFile.test(name)
    ? [path]
    : await readdir(path, { recursive: true }).then(
        (paths) => paths.filter((file) => codeFile.test(file)).map((file) => join(path, file)),
        () => [],
      );
  return Promise.all(files.map((file) => readFile(file, 'utf8').catch(() => '')));
}

/** Whether the code holds a relative address that begins with this name. */
function mentions(code: string, name: string): boolean {
  const address = [name, encodeURI(name)].map(RegExp.escape).join('|');
  return new RegExp(`["'\`(=]\\s*(?:\\.{1,2}/)*(?:${address})(?=["'\`)/?#\\s>])`).test(code);
}
