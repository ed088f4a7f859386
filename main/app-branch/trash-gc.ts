// Copies that a merge or discard replaced stay in the app's trash for a while; the newest one
// survives every collection.
import { lstat, mkdir, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { AtomicMvFn } from '../app-home/atomic-mv.ts';
import { withFolderLock } from '../app-home/container-lock.ts';

export const TRASH_DIR_NAME = '.trash';
export const DEFAULT_MAX_ENTRIES = 10;
export const DEFAULT_MAX_BYTES = 500 * 1024 * 1024;
const MAX_COLLISION_RETRIES = 10;
/** Kind, time with "-" for ":", and a number when the name was taken. */
const ENTRY_NAME_RE = /^(main|branch)-(\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d(?:\.\d+)?Z)(?:-(\d{1,2}))?$/;
/**
 * Prefix of half-created and half-removed copies. They are never listed and the next GC removes
 * them.
 */
export const UNFINISHED_PREFIX = '.unfinished-';

export type TrashKind = 'main' | 'branch';

interface TrashEntry {
  name: string;
  kind: TrashKind;
  /** Parsed from the name, never taken from the file system. */
  ts: Date;
  path: string;
  bytes: number;
}

interface TrashGCOptions {
  maxEntries?: number;
  maxBytes?: number;
}

interface RunTrashGCForAppsResult {
  appId: string;
  deleted: TrashEntry[];
  error?: Error;
}

export interface ScheduleTrashGCHandle {
  cancel(): void;
}

class CollisionRetryExhaustedError extends Error {
  override name = 'CollisionRetryExhaustedError';

  constructor(baseName: string, retries: number) {
    super(`TRASH_NAME_TAKEN: ${baseName} and its ${retries} numbered forms are taken`);
  }
}

/** Moves a copy into the trash under a fresh name and returns its new path. */
export async function trashApp(
  source: string,
  kind: TrashKind,
  trashPath: string,
  { atomicMv = rename }: { atomicMv?: AtomicMvFn } = {},
): Promise<string> {
  await mkdir(trashPath, { recursive: true });
  const path = join(trashPath, await chooseTrashName(kind, trashPath));
  await atomicMv(source, path);
  return path;
}

/** A free name for a copy that goes into the trash now. */
export async function chooseTrashName(kind: TrashKind, trashPath: string): Promise<string> {
  const baseName = `${kind}-${isoToSafeName(new Date())}`;
  for (let number = 0; number <= MAX_COLLISION_RETRIES; number++) {
    const name = number === 0 ? baseName : `${baseName}-${number}`;
    if (!(await lstatIfExists(join(trashPath, name)))) return name;
  }
  throw new CollisionRetryExhaustedError(baseName, MAX_COLLISION_RETRIES);
}

function isoToSafeName(time: Date): string {
  return time.toISOString().replaceAll(':', '-');
}

function safeNameToDate(stamp: string): Date | undefined {
  const parts = /^(\d{4}-\d\d-\d\dT\d\d)-(\d\d)-(\d\d(?:\.\d+)?Z)$/.exec(stamp);
  if (!parts) return undefined;
  const time = new Date(parts.slice(1).join(':'));
  return Number.isNaN(time.getTime()) ? undefined : time;
}

/** Newest first. A missing trash is an empty one. */
export async function listTrashEntries(trashPath: string): Promise<TrashEntry[]> {
  const found = await readdir(trashPath, { withFileTypes: true }).catch(emptyWhenNoFolder);
  const entries = await Promise.all(
    found
      .filter((entry) => !entry.isFile() && !entry.isSymbolicLink())
      .map((entry) => readTrashEntry(trashPath, entry.name)),
  );
  return entries
    .filter((entry) => entry !== undefined)
    .sort((a, b) => b.ts.getTime() - a.ts.getTime() || suffixOf(b.name) - suffixOf(a.name));
}

async function readTrashEntry(trashPath: string, name: string): Promise<TrashEntry | undefined> {
  const [, kind, stamp = ''] = ENTRY_NAME_RE.exec(name) ?? [];
  const ts = safeNameToDate(stamp);
  if (!ts) return undefined;
  const path = join(trashPath, name);
  if (!(await lstatIfExists(path))?.isDirectory()) return undefined;
  const bytes = entrySizes.get(path) ?? (await computeDirSize(path));
  entrySizes.set(path, bytes);
  return { name, kind: kind as TrashKind, ts, path, bytes };
}

/** By path. Nothing changes an entry, and measuring all of them would hold up every merge. */
const entrySizes = new Map<string, number>();

function suffixOf(name: string): number {
  return Number(ENTRY_NAME_RE.exec(name)?.[3] ?? 0);
}

/**
 * The total size of all regular files below a folder; files that vanish meanwhile count as zero.
 */
export async function computeDirSize(folder: string): Promise<number> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(emptyWhenNoFolder);
  const sizes = await Promise.all(
    entries.map(async (entry) => {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) return computeDirSize(path);
      return entry.isFile() ? ((await lstatIfExists(path))?.size ?? 0) : 0;
    }),
  );
  return sizes.reduce((total, size) => total + size, 0);
}

/** Removes the entries over the limits, oldest first, and returns them. */
export async function runTrashGC(
  trashPath: string,
  options: TrashGCOptions = {},
): Promise<TrashEntry[]> {
  await removeUnfinished(trashPath);
  const evicted = selectEvictions(await listTrashEntries(trashPath), options).reverse();
  for (const entry of evicted) await removeEntry(trashPath, entry);
  return evicted;
}

function selectEvictions(entries: TrashEntry[], options: TrashGCOptions): TrashEntry[] {
  const { maxEntries = DEFAULT_MAX_ENTRIES, maxBytes = DEFAULT_MAX_BYTES } = options;
  const newest = entries[0];
  if (newest && newest.bytes > maxBytes) {
    console.warn(
      `[app-branch/trash-gc] newest entry ${redactPath(newest.path)} exceeds maxBytes (${newest.bytes} > ${maxBytes}); kept anyway per D6 (newest entry exempt)`,
    );
  }
  let total = 0;
  const firstEvicted = entries.findIndex((entry, position) => {
    total += entry.bytes;
    return position > 0 && (position >= maxEntries || total > maxBytes);
  });
  return firstEvicted === -1 ? [] : entries.slice(firstEvicted);
}

async function removeEntry(trashPath: string, entry: TrashEntry): Promise<void> {
  // Rename first: an interrupted removal must not leave a partial copy that looks complete.
  const dying = join(trashPath, UNFINISHED_PREFIX + entry.name);
  try {
    await rename(entry.path, dying);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
  await rm(dying, { recursive: true, force: true });
  entrySizes.delete(entry.path);
}

/** The caller must hold the container lock: a clone in progress uses the same prefix. */
export async function removeUnfinished(trashPath: string): Promise<void> {
  for (const name of await readdir(trashPath).catch(emptyWhenNoFolder)) {
    if (!name.startsWith(UNFINISHED_PREFIX)) continue;
    // An undeletable leftover only wastes space; it must not block recovery or garbage collection.
    await rm(join(trashPath, name), { recursive: true, force: true }).catch((error: Error) => {
      console.warn(`[app-branch/trash-gc] cleanup failed: ${redactPathsInMessage(error.message)}`);
    });
  }
}

/** Collects the trash of every app; one app's failure never stops the others. */
export async function runTrashGCForAllApps(
  appsRoot: string,
  options: TrashGCOptions = {},
): Promise<RunTrashGCForAppsResult[]> {
  if (!(await lstatIfExists(appsRoot))?.isDirectory()) return [];
  const results: RunTrashGCForAppsResult[] = [];
  for (const appId of await readdir(appsRoot).catch(emptyWhenNoFolder)) {
    if (appId.startsWith('.')) continue;
    const containerDir = join(appsRoot, appId);
    const trashPath = join(containerDir, TRASH_DIR_NAME);
    if (!(await lstatIfExists(containerDir))?.isDirectory()) continue;
    if (!(await lstatIfExists(trashPath))?.isDirectory()) continue;
    try {
      const deleted = await withFolderLock(containerDir, () => runTrashGC(trashPath, options));
      results.push({ appId, deleted });
    } catch (error) {
      results.push({
        appId,
        deleted: [],
        error: error instanceof Error ? error : new Error(String(error)),
      });
    }
  }
  return results;
}

/** Periodically collects every app's trash until cancelled. */
export function scheduleTrashGC(
  appsRoot: string,
  intervalMs: number,
  options: TrashGCOptions = {},
): ScheduleTrashGCHandle {
  if (!Number.isFinite(intervalMs) || intervalMs <= 0) {
    throw new Error(
      `[app-branch/trash-gc] scheduleTrashGC: intervalMs must be a positive finite number (got ${intervalMs})`,
    );
  }
  const timer = setInterval(() => {
    runTrashGCForAllApps(appsRoot, options).catch((error: Error) => {
      console.warn(`[app-branch/trash-gc] sweep failed: ${redactPathsInMessage(error.message)}`);
    });
  }, intervalMs);
  timer.unref();
  return { cancel: () => clearInterval(timer) };
}

/** Keeps the user's folder names out of the log: only the part from the trash on stays. */
export function redactPath(path: string): string {
  const tail = /[\\/]\.trash(?:[\\/].*)?$/s.exec(path);
  return tail ? `...${tail[0]}` : '<redacted-path>';
}

// A path starts with "/" or a drive letter. It may contain spaces if a later word has a separator.
const pathInMessage =
  /(?<![\w.:\\/])(?:[A-Za-z]:[\\/]|[\\/])(?:[^\s'"`:;,]|\s+(?=(?:[^\s'"`\\/]+\s+)*[^\s'"`\\/]+[\\/]))*/g;

export function redactPathsInMessage(message: string): string {
  return message.replace(pathInMessage, redactPath);
}

function emptyWhenNoFolder(error: NodeJS.ErrnoException): never[] {
  if (error.code === 'ENOENT' || error.code === 'ENOTDIR') return [];
  throw error;
}

async function lstatIfExists(path: string) {
  return lstat(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return undefined;
    throw error;
  });
}
