// On a full disk the browser deletes the local storage of all pages after nine failed writes, and
// begins an empty one. Hard links keep the files: they take no space and follow every write.
import { globSync, linkSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../contracts/message-of.ts';
import { getBrowserProfileDir, getUserDataDir } from './paths.ts';

const getLinksRoot = () => join(getUserDataDir(), 'web-storage-links');
// The folder's name is base64, so each slash in it adds a level. "def" is the compositor's own.
const DATABASES = 'Storage/ext/{*,*/*,*/*/*}=/!(def)/Local Storage/leveldb';

/**
 * Call it repeatedly while the disk is filling up. Once it `wasFull`, storage that begins anew has
 * been emptied by the browser, and keeps its links.
 */
export function linkWebStorage(wasFull: boolean): void {
  for (const database of globSync(DATABASES, { cwd: getBrowserProfileDir() })) {
    const [live, links] = [join(getBrowserProfileDir(), database), join(getLinksRoot(), database)];
    if (wasFull && wasEmptied(live, links)) continue;
    mkdirSync(links, { recursive: true });
    const files = filesOf(live);
    const linked = filesOf(links);
    for (const [name, id] of linked) if (files.get(name) !== id) rmSync(join(links, name));
    for (const [name, id] of files) {
      if (linked.get(name) !== id) linkSync(join(live, name), join(links, name));
    }
  }
}

/** Brings back what the browser has emptied, and returns whether there was any. Call it before the browser starts. */
export function restoreWebStorage(): boolean {
  let isRestored = false;
  try {
    for (const database of globSync(DATABASES, { cwd: getLinksRoot() })) {
      const [live, links] = [
        join(getBrowserProfileDir(), database),
        join(getLinksRoot(), database),
      ];
      if (!wasEmptied(live, links)) continue;
      rmSync(live, { recursive: true, force: true });
      renameSync(links, live);
      isRestored = true;
      console.warn(`[state] restored the local storage that a full disk had emptied: ${live}`);
    }
    rmSync(getLinksRoot(), { recursive: true, force: true });
  } catch (error) {
    console.warn('[state] local storage was not restored:', messageOf(error));
  }
  return isRestored;
}

/** A database numbers its manifests upwards, and a new one begins again at 1. */
function wasEmptied(live: string, links: string): boolean {
  const [now, before] = [manifestOf(live), manifestOf(links)];
  if (!before) return false;
  return !now || now.name < before.name || (now.name === before.name && now.id !== before.id);
}

function manifestOf(folder: string): { name: string; id: bigint } | undefined {
  const manifests = [...filesOf(folder)].filter(([name]) => name.startsWith('MANIFEST-'));
  const [name, id] = manifests.sort().at(-1) ?? [];
  return name !== undefined && id !== undefined ? { name, id } : undefined;
}

/** The database's files, by name, with what tells a file from a later one of the same name. */
function filesOf(folder: string): Map<string, bigint> {
  const files = new Map<string, bigint>();
  try {
    for (const name of readdirSync(folder)) {
      if (!/^(CURRENT|MANIFEST-\d+|\d+\.(log|ldb))$/.test(name)) continue;
      const stats = statSync(join(folder, name), { bigint: true, throwIfNoEntry: false });
      if (stats) files.set(name, stats.ino);
    }
  } catch {
    // There is no such folder.
  }
  return files;
}
