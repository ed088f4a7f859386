// Keeps a full disk from costing data. A reserve is given up once the disk is full, so that the
// browser and the databases can go on until the user has made room.
import { existsSync } from 'node:fs';
import { open, rm, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../contracts/message-of.ts';
import { reportDamagedFile } from './damage-reports.ts';
import { getUserDataDir } from './paths.ts';
import type { Disposer } from './shutdown.ts';
import { linkWebStorage } from './web-storage-links.ts';

const MEGABYTE = 2 ** 20;
const RESERVE_MEGABYTES = 64;
const FULL_BELOW = 16 * MEGABYTE;
const NEEDED_TO_START = 4 * MEGABYTE;
const LOW_BELOW = 1024 * MEGABYTE;
/** The browser gives up its local storage after nine seconds of failed writes. */
const CHECK_EVERY_MS = 3000;
/** Keeps the writing out of the start. */
const RESERVE_AFTER_MS = 60_000;

/**
 * Call it before the browser starts, which on a full disk takes its profile for damaged. Throws if
 * there is no room at all.
 */
export async function makeRoomForStart(readFreeBytes = readFreeBytesOfUserData): Promise<void> {
  if ((await readFreeBytes()) >= FULL_BELOW) return;
  await giveUpReserve();
  if ((await readFreeBytes()) >= NEEDED_TO_START) return;
  throw new Error(
    `The disk is full. Make room on the disk that holds ${getUserDataDir()}, then start again.`,
  );
}

export function watchDiskSpace(): Disposer {
  const guard = new DiskGuard();
  const check = () =>
    guard.check().catch((error) => console.warn('[disk-space] check failed:', messageOf(error)));
  const checks = setInterval(check, CHECK_EVERY_MS).unref();
  const reserve = setTimeout(() => {
    guard.keepsReserve = true;
  }, RESERVE_AFTER_MS).unref();
  return () => {
    clearInterval(checks);
    clearTimeout(reserve);
  };
}

export class DiskGuard {
  keepsReserve = false;
  #isFull = false;
  #wasFull = false;
  #isChecking = false;
  readonly #readFreeBytes: () => Promise<number>;

  constructor(readFreeBytes = readFreeBytesOfUserData) {
    this.#readFreeBytes = readFreeBytes;
  }

  async check(): Promise<void> {
    if (this.#isChecking) return;
    this.#isChecking = true;
    try {
      const free = await this.#readFreeBytes();
      if (free < FULL_BELOW) {
        if (!this.#isFull) await giveUpReserve();
        this.#isFull = true;
        this.#wasFull = true;
      } else if (free > 2 * FULL_BELOW + RESERVE_MEGABYTES * MEGABYTE) {
        this.#isFull = false;
      }
      if (free < LOW_BELOW) linkWebStorage(this.#wasFull);
      else if (this.keepsReserve && !existsSync(reserveFile())) await writeReserve();
    } finally {
      this.#isChecking = false;
    }
  }
}

async function readFreeBytesOfUserData(): Promise<number> {
  const { blocks, bavail, bsize } = await statfs(getUserDataDir());
  // Some network drives tell no sizes.
  return blocks === 0 ? Infinity : bavail * bsize;
}

const reserveFile = () => join(getUserDataDir(), 'disk-reserve');

async function giveUpReserve(): Promise<void> {
  await rm(reserveFile(), { force: true });
  reportDamagedFile({ kind: 'disk-full', path: getUserDataDir() });
}

async function writeReserve(): Promise<void> {
  const file = await open(reserveFile(), 'w', 0o600);
  try {
    // Some file systems store no zeros.
    const part = crypto.getRandomValues(new Uint8Array(MEGABYTE / 16));
    for (let written = 0; written < RESERVE_MEGABYTES * 16; written++) await file.write(part);
  } finally {
    await file.close();
  }
}
