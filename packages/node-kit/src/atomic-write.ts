import {
  closeSync,
  fsyncSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { chmod, copyFile, mkdir, open, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

/** How long Windows may scan a new program, which cannot be moved meanwhile. */
export const PROGRAM_SCAN_MS = 30_000;
const MAX_WAIT_MS = 1000;
/** The whole process stands still meanwhile. */
const MAX_SYNC_WAIT_MS = 300;

/**
 * Windows neither moves nor replaces what another program has open. Virus scanners and search indexes
 * do that to each new file, but mostly for a moment only.
 */
export async function renameWithRetry(
  source: string,
  target: string,
  maxWaitMs = MAX_WAIT_MS,
): Promise<void> {
  const deadline = performance.now() + maxWaitMs;
  for (let delayMs = 10; ; delayMs = Math.min(2 * delayMs, 500)) {
    try {
      return await rename(source, target);
    } catch (error) {
      if (!mayBeOpenElsewhere(error) || performance.now() + delayMs > deadline) throw error;
    }
    await sleep(delayMs);
  }
}

export const renameWithRetrySync = (source: string, target: string): void =>
  retryWhileOpenElsewhere(() => renameSync(source, target));

/** For any access to a file. */
export function retryWhileOpenElsewhere<T>(access: () => T): T {
  const deadline = performance.now() + MAX_SYNC_WAIT_MS;
  for (let delayMs = 10; ; delayMs *= 2) {
    try {
      return access();
    } catch (error) {
      if (!mayBeOpenElsewhere(error) || performance.now() + delayMs > deadline) throw error;
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, delayMs);
  }
}

function mayBeOpenElsewhere(error: unknown): boolean {
  const { code = '' } = error as NodeJS.ErrnoException;
  return process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(code);
}

/**
 * Replaces a file atomically: readers, and the next start after a crash, see either the old or the
 * complete new content. The folder must exist.
 */
export async function atomicWrite(
  path: string,
  content: string | Uint8Array | AsyncIterable<string>,
  { mode }: { mode?: number } = {},
): Promise<void> {
  const temporaryPath = temporaryPathFor(path);
  try {
    const file = await open(temporaryPath, 'w', mode);
    try {
      await file.writeFile(content, 'utf8');
      await file.sync();
    } finally {
      await file.close();
    }
    await renameWithRetry(temporaryPath, path);
  } catch (error) {
    await rm(temporaryPath, { force: true }).catch(() => {});
    throw error;
  }
}

/**
 * For small state files: atomic, and synchronous, so that two read-modify-write cycles never interleave.
 * Without `flush` it survives a crash of the process, but not a power cut. Creates the folder.
 */
export function replaceFileSync(
  path: string,
  content: string,
  { mode, flush }: { mode?: number; flush?: boolean } = {},
): void {
  const temporaryPath = temporaryPathFor(path);
  mkdirSync(dirname(path), { recursive: true });
  try {
    writeFileSync(temporaryPath, content, { mode, flush });
    renameWithRetrySync(temporaryPath, path);
  } catch (error) {
    rmSync(temporaryPath, { force: true });
    throw error;
  }
}

/**
 * Creates a file, for which only one process can succeed; the others get EEXIST. If the content cannot
 * be written, it removes the file: left empty by a full disk, it would block every later attempt.
 */
export function createFileSync(
  path: string,
  content: string,
  { mode }: { mode?: number } = {},
): void {
  const file = openSync(path, 'wx', mode);
  try {
    try {
      writeFileSync(file, content);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
  } catch (error) {
    rmSync(path, { force: true });
    throw error;
  }
}

/**
 * Moves a file, and creates the folder. A file that it replaces stays as it is until the new one has
 * arrived completely.
 */
export async function renameAcrossDevicesSafe(source: string, target: string): Promise<void> {
  await mkdir(dirname(target), { recursive: true });
  try {
    await renameWithRetry(source, target);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    await atomicCopy(source, target);
    await rm(source);
  }
}

/** Replaces a file with a copy. Copying onto it directly would delete it when the disk is full. */
export async function atomicCopy(
  source: string,
  target: string,
  { mode }: { mode?: number } = {},
): Promise<void> {
  const arriving = temporaryPathFor(target);
  try {
    await copyFile(source, arriving);
    if (mode !== undefined) await chmod(arriving, mode);
    await renameWithRetry(arriving, target);
  } catch (failure) {
    await rm(arriving, { force: true }).catch(() => {});
    throw failure;
  }
}

/** The longest part of a name that leaves room for the ending: systems allow 255 bytes. */
const maxNameLength = 60;

function temporaryPathFor(path: string): string {
  const name = basename(path).slice(0, maxNameLength);
  return join(dirname(path), `${name}.tmp-${process.pid}-${Date.now()}-${randomSuffix()}`);
}

/** Whether a name is a temporary file of `atomicWrite`, left by a crash or still being written. */
export function isTemporaryName(name: string): boolean {
  return temporaryFileTime(name) !== undefined;
}

/** The creation time encoded in such a name; undefined for any other name. */
export function temporaryFileTime(name: string): number | undefined {
  const [, time] = /\.tmp-\d+-(\d+)-[0-9a-z]{6}$/.exec(name) ?? [];
  return time === undefined ? undefined : Number(time);
}

/** Six random characters (a-z, 0-9), for unique names. Not suitable for secrets. */
export function randomSuffix(): string {
  return Math.random().toString(36).slice(2, 8).padEnd(6, '0');
}
