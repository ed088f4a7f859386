// The single-instance lock of a profile. The first process listens on a socket in the profile's
// folder, which no other user can enter; a second one sends its arguments there and exits.
import { createHash, randomBytes } from 'node:crypto';
import {
  existsSync,
  linkSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { setTimeout as sleep } from 'node:timers/promises';

export interface OtherLaunch {
  args: string[];
  workingFolder: string;
}

/** False while the program is quitting: the other process then waits for its end. */
type AcceptLaunch = (launch: OtherLaunch) => boolean;

const RETRY_MS = 100;
const MAX_SOCKET_PATH = 103;
const SQLITE_BUSY = 5;
/** Locked while the program runs, which other computers also see if the folder is on a network. */
const OWNER_FILE = 'instance-owner';
/** More than any system allows for arguments. */
const MAX_MESSAGE_LENGTH = 4 * 2 ** 20;

/**
 * Returns the release function, or undefined after notifying the process that holds the profile.
 */
export async function holdProfile(
  profileFolder: string,
  acceptLaunch: AcceptLaunch,
): Promise<(() => void) | undefined> {
  const name = socketName(profileFolder);
  for (;;) {
    const server = await listen(name, acceptLaunch);
    if (server) {
      const lock = await lockFile(join(profileFolder, OWNER_FILE)).catch(() => undefined);
      return () => {
        lock?.close();
        server.close();
      };
    }
    const launch: OtherLaunch = { args: process.argv.slice(2), workingFolder: process.cwd() };
    const answer = await notify(name, launch);
    if (answer === 'heard') return undefined;
    if (answer === 'quitting') await sleep(RETRY_MS);
    // No listener: the socket file is stale after a crash, or its owner has just exited.
    else if (process.platform !== 'win32') await removeStale(name, profileFolder);
  }
}

function socketName(profileFolder: string): string {
  const file = join(profileFolder, 'instance');
  const { platform } = process;
  if (platform !== 'win32' && Buffer.byteLength(file) <= MAX_SOCKET_PATH) return file;
  // The folder stays open for as long as the program runs.
  if (platform === 'linux') return `/proc/self/fd/${openSync(profileFolder, 'r')}/instance`;

  const keyFile = join(profileFolder, 'instance-key');
  if (!existsSync(keyFile)) writeKey(keyFile);
  const hash = createHash('sha256').update(readFileSync(keyFile)).digest('hex').slice(0, 32);
  // The user's own temporary folder on macOS, from which files are deleted after three days.
  return platform === 'win32' ? `\\\\.\\pipe\\desktop-${hash}` : join(tmpdir(), `desktop-${hash}`);
}

/**
 * One launch at a time looks and removes: by itself, a slower one would remove the socket with which a
 * quicker one has replaced the stale file.
 */
async function removeStale(file: string, profileFolder: string): Promise<void> {
  let lock: DatabaseSync | undefined;
  let isElsewhere = false;
  try {
    lock = await lockFile(join(profileFolder, 'instance-lock'));
    const error = await new Promise<NodeJS.ErrnoException | undefined>((resolve) => {
      const socket = connect(file, () => resolve(socket.end() && undefined)).on('error', resolve);
    });
    if (error?.code === 'ECONNREFUSED') {
      isElsewhere = await isLocked(join(profileFolder, OWNER_FILE));
      if (!isElsewhere) rmSync(file, { force: true });
    }
    // Another user, such as root, has left it there or still runs the program on this profile.
    if (error?.code === 'EACCES') throw error;
  } catch (error) {
    // The disk may be full or read-only.
    if ((error as { errcode?: number }).errcode !== SQLITE_BUSY)
      throw Object.assign(error as Error, { path: profileFolder });
    // Another launch is at it.
    await sleep(RETRY_MS);
  } finally {
    lock?.close();
  }
  if (isElsewhere)
    throw new Error('It runs on another computer that uses the same folder. Quit it there first.');
}

/** Until the returned database is closed, or the process ends. */
async function lockFile(file: string, timeout = 0): Promise<DatabaseSync> {
  const { DatabaseSync } = await import('node:sqlite');
  const lock = new DatabaseSync(file, { timeout });
  try {
    lock.exec('BEGIN IMMEDIATE');
    return lock;
  } catch (error) {
    lock.close();
    throw error;
  }
}

async function isLocked(file: string): Promise<boolean> {
  try {
    // A process that is just ending closes its socket first.
    (await lockFile(file, 1000)).close();
    return false;
  } catch (error) {
    return (error as { errcode?: number }).errcode === SQLITE_BUSY;
  }
}

/** Written atomically: two simultaneous launches must end up with the same, complete key. */
function writeKey(keyFile: string): void {
  const own = `${keyFile}.${process.pid}`;
  writeFileSync(own, randomBytes(24).toString('hex'), { mode: 0o600 });
  try {
    linkSync(own, keyFile);
  } catch {
    // Either another launch won the race, or the file system has no hard links.
    if (!existsSync(keyFile)) renameSync(own, keyFile);
  }
  rmSync(own, { force: true });
}

function listen(name: string, acceptLaunch: AcceptLaunch): Promise<Server | undefined> {
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    let text = '';
    socket.setEncoding('utf8').on('data', (part: string) => {
      text += part;
      if (text.length > MAX_MESSAGE_LENGTH) socket.destroy();
    });
    socket.on('error', () => {});
    socket.on('end', () => {
      // Another launch only wanted to know whether this socket is alive.
      if (text === '') return socket.end();
      let isAccepted = true;
      try {
        isAccepted = acceptLaunch(JSON.parse(text));
      } catch (error) {
        console.warn('[desktop-runtime] a second launch could not be understood:', error);
      }
      socket.end(isAccepted ? 'heard' : 'quitting');
    });
  });
  return new Promise((resolve, reject) => {
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(undefined) : reject(error),
    );
    server.listen(name, () => resolve(server.unref()));
  });
}

/** Undefined if nobody answers. */
function notify(name: string, launch: OtherLaunch): Promise<string | undefined> {
  return new Promise((resolve) => {
    const socket = connect({ path: name, allowHalfOpen: true }, () => {
      socket.end(JSON.stringify(launch));
    });
    socket.on('data', (answer) => resolve(String(answer)));
    socket.on('error', () => resolve(undefined));
    socket.on('close', () => resolve(undefined));
  });
}
