// Hashes a copy's content to tell whether two copies hold the same app. Excludes what changes
// without an edit: databases, OS files, and files written by publishing or the desktop itself.
import { createHash, type Hash } from 'node:crypto';
import { closeSync, type Dirent, fstatSync, open, read } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isTemporaryName } from '@kivostrell/node-kit/atomic-write';
import { canonicalJson } from '../../contracts/canonical-json.ts';
import { isRuntimeStripped } from '../../contracts/package/paths.ts';
import { RELEASE_FILE } from '../../contracts/package/release.ts';

const IGNORED_NAMES: readonly string[] = ['.DS_Store', '.marketplace-snapshot.json', RELEASE_FILE];
const IGNORED_EXTS: readonly string[] = ['.db', '.sqlite', '.sqlite3', '.db-wal', '.db-shm'];
const MAX_BRANCH_HASH_FILE_BYTES = 10 * 1024 * 1024;
const MAX_BRANCH_HASH_DEPTH = 8;
const MAX_BRANCH_HASH_FILES = 20_000;

/** `path` is relative to the copy, with "/" between its parts. */
interface ScanItem {
  kind: 'folder' | 'capped-folder' | 'file' | 'too-many-files';
  path: string;
}

/** What one item feeds into the digest. */
interface HashRecord {
  head: string;
  bytes?: Buffer;
  tail?: string;
}

const readAheadFiles = 8;
/** Yield to the event loop after hashing this much, which takes a few milliseconds. */
const sliceBytes = 1024 * 1024;

/**
 * The SHA-256 of a copy's comparable content; undefined if the folder is missing or files vanish
 * during the scan.
 */
export function hashComparableAppFiles(folder: string): Promise<string | undefined> {
  return hashFiles(folder);
}

/**
 * The same without hidden files and run-time data, which installing and running an app write into
 * its copies. Undefined for a folder without any other file.
 */
export async function hashAuthoredFiles(folder: string): Promise<string | undefined> {
  const hash = await hashFiles(folder, isWrittenHere);
  return hash === createHash('sha256').digest('hex') ? undefined : hash;
}

/** Both hashes of a copy, from one pass over the files where they agree. */
export async function hashBothWays(
  folder: string,
): Promise<{ comparable: string | undefined; authored: string | undefined }> {
  let areEqual = true;
  const comparable = await hashFiles(folder, (path) => {
    if (isWrittenHere(path)) areEqual = false;
    return false;
  });
  return { comparable, authored: areEqual ? comparable : await hashAuthoredFiles(folder) };
}

const isWrittenHere = (path: string) => /(?:^|\/)\./.test(path) || isRuntimeStripped(path);

/** `skips` gets relative paths; that of a folder ends in "/". */
type SkipPath = (path: string) => boolean;

async function hashFiles(folder: string, skips?: SkipPath): Promise<string | undefined> {
  try {
    const items = await scan(folder, MAX_BRANCH_HASH_FILES, skips);
    if (items.at(-1)?.kind === 'too-many-files') {
      console.warn(
        `[app-branch] hashComparableAppFiles: file-count cap (${MAX_BRANCH_HASH_FILES}) hit for ${folder}; truncating scan`,
      );
    }
    const hash = createHash('sha256');
    for await (const record of readInOrder(items, (item) => readRecord(folder, item))) {
      await feed(hash, record);
    }
    return hash.digest('hex');
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

/**
 * Names, sizes and times of the files that `hashAuthoredFiles` counts: much faster, and different after
 * each write. Moving the folder leaves it as it is. Empty for a missing folder.
 */
export async function stampAuthoredFiles(folder: string): Promise<string> {
  try {
    const items = await scan(folder, MAX_BRANCH_HASH_FILES, isWrittenHere);
    const files = items.filter((item) => item.kind === 'file');
    const stamps: string[] = [];
    for await (const stamp of readInOrder(files, async ({ path }) => {
      const { size, mtimeMs } = await stat(join(folder, path));
      return `${path} ${size} ${mtimeMs}`;
    })) {
      stamps.push(stamp);
    }
    return stamps.join('\n');
  } catch (error) {
    if (isMissing(error)) return '';
    throw error;
  }
}

/** The newest modification time among the files that the hash counts. */
export async function newestComparableFileMtimeMs(folder: string): Promise<number | undefined> {
  try {
    const items = await scan(folder, Number.POSITIVE_INFINITY);
    const files = items.filter((item) => item.kind === 'file');
    let newest: number | undefined;
    for await (const { mtimeMs } of readInOrder(files, ({ path }) => stat(join(folder, path)))) {
      newest = Math.max(newest ?? mtimeMs, mtimeMs);
    }
    return newest;
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

export function isIgnoredFile(name: string): boolean {
  const lowerName = name.toLowerCase();
  return IGNORED_NAMES.includes(name) || IGNORED_EXTS.some((ending) => lowerName.endsWith(ending));
}

async function scan(
  folder: string,
  maxFiles: number,
  skips: SkipPath = () => false,
): Promise<ScanItem[]> {
  const items: ScanItem[] = [];
  let files = 0;

  const scanFolder = async (path: string, depth: number): Promise<boolean> => {
    for (const entry of await listSorted(join(folder, path))) {
      const { name } = entry;
      if (isExcluded(entry) || (depth === 0 && isWrittenBySystem(name))) continue;
      const entryPath = path === '' ? name : `${path}/${name}`;
      if (skips(entry.isDirectory() ? `${entryPath}/` : entryPath)) continue;
      if (entry.isDirectory()) {
        const isCapped = depth >= MAX_BRANCH_HASH_DEPTH;
        items.push({ kind: isCapped ? 'capped-folder' : 'folder', path: entryPath });
        if (!isCapped && !(await scanFolder(entryPath, depth + 1))) return false;
      } else if (entry.isFile()) {
        files++;
        const isTooMany = files > maxFiles;
        items.push({ kind: isTooMany ? 'too-many-files' : 'file', path: entryPath });
        if (isTooMany) return false;
      }
    }
    return true;
  };
  await scanFolder('', 0);
  return items;
}

function isExcluded(entry: Dirent): boolean {
  const { name } = entry;
  if (IGNORED_NAMES.includes(name)) return true;
  return entry.isFile() && (isIgnoredFile(name) || isTemporaryName(name));
}

/** The health snapshot, the generated tool declaration, and the copies kept for undoing a run. */
function isWrittenBySystem(name: string): boolean {
  return ['app-health.json', '.kivoagent'].includes(name) || name.startsWith('.run-snapshot-');
}

async function listSorted(folder: string) {
  try {
    const entries = await readdir(folder, { withFileTypes: true });
    // By code units: the order must not depend on the machine's language.
    return entries.sort((a, b) => compare(a.name, b.name));
  } catch (error) {
    if (isMissing(error)) throw error;
    console.warn(`[app-branch] failed to scan ${folder}: ${(error as Error).message}`);
    return [];
  }
}

async function readRecord(folder: string, { kind, path }: ScanItem): Promise<HashRecord> {
  if (kind === 'too-many-files') return { head: '\0capped\0' };
  if (kind === 'folder') return { head: `dir:${path}\0` };
  if (kind === 'capped-folder') {
    const time = await stat(join(folder, path)).then(
      ({ mtimeMs }) => `:${Math.trunc(mtimeMs)}`,
      () => '',
    );
    return { head: `dir:${path}\0depth-capped${time}\0` };
  }

  const { size, mtimeMs, bytes } = await readComparable(join(folder, path));
  if (!bytes) return { head: `file:${path}\0size:${size}\0large:${Math.trunc(mtimeMs)}\0\0` };
  const manifest = path === 'manifest.json' ? normaliseManifest(bytes) : undefined;
  if (manifest !== undefined) return { head: `file:${path}\0norm-manifest:${manifest}\0` };
  return { head: `file:${path}\0size:${bytes.length}\0`, bytes, tail: '\0' };
}

/**
 * The manifest without the fields that publishing and installing rewrite in the stable copy only.
 */
function normaliseManifest(bytes: Buffer): string | undefined {
  try {
    const { version: _, meta: __, package_meta: ___, ...rest } = JSON.parse(bytes.toString('utf8'));
    return canonicalJson(rest);
  } catch {
    return undefined;
  }
}

async function feed(hash: Hash, { head, bytes, tail }: HashRecord): Promise<void> {
  hash.update(head);
  if (bytes) {
    for (let start = 0; start < bytes.length; start += sliceBytes) {
      if (start > 0) await nextTurn();
      hash.update(bytes.subarray(start, start + sliceBytes));
    }
  }
  if (tail) hash.update(tail);
}

/** Processes a few items concurrently and yields the results in input order. */
async function* readInOrder<T, R>(
  items: readonly T[],
  read: (item: T) => Promise<R>,
): AsyncGenerator<R> {
  const running: Promise<R>[] = [];
  for (const item of items) {
    const result = read(item);
    // Avoid an unhandled rejection: after an earlier failure this promise is never awaited.
    result.catch(() => {});
    running.push(result);
    if (running.length >= readAheadFiles) yield running.shift() as Promise<R>;
  }
  yield* running;
}

/** Omits `bytes` for a large file. Runs for every file, so it is optimized for speed. */
async function readComparable(
  path: string,
): Promise<{ size: number; mtimeMs: number; bytes?: Buffer }> {
  const file = await new Promise<number>((resolve, reject) => {
    open(path, (error, fd) => (error ? reject(error) : resolve(fd)));
  });
  try {
    // `fstat` and `close` on an open file need no disk access, so the sync calls are cheaper.
    const { size, mtimeMs } = fstatSync(file);
    if (size > MAX_BRANCH_HASH_FILE_BYTES) return { size, mtimeMs };
    const bytes = Buffer.allocUnsafeSlow(size);
    const length = await new Promise<number>((resolve, reject) => {
      read(file, bytes, 0, size, 0, (error, count) => (error ? reject(error) : resolve(count)));
    });
    return { size, mtimeMs, bytes: bytes.subarray(0, length) };
  } finally {
    closeSync(file);
  }
}

function compare(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}

function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === 'ENOENT';
}
