import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { systemTools } from '@kivostrell/node-kit/system-tools';
import { expandHome, findUserFolder } from '@kivostrell/node-kit/user-folders';
import type { FolderListing } from '../compositor/file-dialog.ts';
import type { FolderEntry } from '../compositor/file-list.ts';

/**
 * Lists a folder, or the folder that contains a file, for the file dialog. The path may be relative
 * to `base`.
 */
export async function readFolder(path: string, base: string): Promise<FolderListing> {
  const asked = resolve(base, normalizePath(path));
  const info = await stat(asked).catch(() => undefined);
  const isFolder = info?.isDirectory() ?? false;
  const folder = isFolder ? asked : dirname(asked);
  const file = { path: asked, name: basename(asked), exists: info !== undefined };
  const listing = { path: folder, places: await findPlaces(), ...(!isFolder && { file }) };
  try {
    const entries = await Promise.all(
      (await readdir(folder)).map((name) => readEntry(folder, name)),
    );
    return {
      ...listing,
      entries: entries.filter((entry) => entry !== undefined).sort(foldersFirst),
    };
  } catch (error) {
    const isDenied = (error as NodeJS.ErrnoException).code === 'EACCES';
    const reason = isDenied ? 'deniedFolder' : 'missingFolder';
    return { ...listing, entries: [], error: reason };
  }
}

function normalizePath(path: string): string {
  const expanded = expandHome(path);
  // "C:" would be the working directory on that drive.
  return process.platform === 'win32' ? expanded.replace(/^[a-z]:$/i, '$&\\') : expanded;
}

async function readEntry(folder: string, name: string): Promise<FolderEntry | undefined> {
  // Broken links are skipped.
  const info = await stat(join(folder, name)).catch(() => undefined);
  return info && { name, isFolder: info.isDirectory(), size: info.size, modifiedMs: info.mtimeMs };
}

/** `localeCompare` would make one for each comparison, which takes a second for 10,000 files. */
const names = new Intl.Collator(undefined, { numeric: true });

function foldersFirst(a: FolderEntry, b: FolderEntry): number {
  if (a.isFolder !== b.isFolder) return a.isFolder ? -1 : 1;
  return names.compare(a.name, b.name);
}

async function findPlaces(): Promise<FolderListing['places']> {
  const home = homedir();
  const own = (['desktop', 'documents', 'downloads', 'pictures'] as const).map((name) => ({
    name,
    path: findUserFolder(name),
  }));
  const exist = await Promise.all(own.map(({ path }) => stat(path).catch(() => undefined)));
  return [
    { name: 'home', path: home },
    ...own.filter((_, index) => exist[index]?.isDirectory()),
    ...(process.platform === 'win32'
      ? await findDrives()
      : ([{ name: 'computer', path: '/' }] as const)),
  ];
}

const DRIVES_VALID_MS = 30_000;
let drives: Promise<FolderListing['places']> | undefined;
let drivesReadAt = -Infinity;

/** Asking Windows takes a moment, so only the first dialog waits for it. */
async function findDrives(): Promise<FolderListing['places']> {
  const known = drives;
  if (performance.now() - drivesReadAt > DRIVES_VALID_MS) {
    drivesReadAt = performance.now();
    drives = readDrives();
  }
  return (await (known ?? drives)) ?? [];
}

async function readDrives(): Promise<FolderListing['places']> {
  const command = '[IO.DriveInfo]::GetDrives().Name';
  const { stdout } = await systemTools
    .run('powershell', ['-NoProfile', '-Command', command], { timeoutMs: 10_000 })
    .catch(() => ({ stdout: 'C:' }));
  const found = stdout.match(/[A-Z]:/g) ?? [];
  return found.map((drive) => ({ name: 'computer', label: drive, path: `${drive}\\` }));
}
