// A program that was killed leaves its browser behind for some seconds, in which it writes its last
// files. A second browser would refuse to start, or damage them.
import { readlinkSync, rmSync, statfsSync } from 'node:fs';
import { connect } from 'node:net';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { isProcessAlive } from '@kivostrell/node-kit/process-tree';

const MAX_WAIT_MS = 30_000;
/** Once it no longer listens, it is about to exit, or its id belongs to another process by now. */
const MAX_EXIT_MS = 5000;
const CHECK_EVERY_MS = 50;
/** What Linux calls the file systems that several computers can use at once: NFS, SMB, CIFS, SMB 2, FUSE. */
const SHARED_FILE_SYSTEMS = [0x6969, 0x517b, 0xff534d42, 0xfe534d42, 0x65735546];

/** Call it while holding the profile, and before touching its files. */
export async function untilEarlierBrowserEnded(profileFolder: string): Promise<void> {
  const startedAt = performance.now();
  let heardAt = startedAt;
  for (;;) {
    const state = await findEarlierBrowser(profileFolder);
    const now = performance.now();
    if (state === 'listening') heardAt = now;
    if (state === 'gone' || now - heardAt > MAX_EXIT_MS) return removeForeignLock(profileFolder);
    if (now - startedAt > MAX_WAIT_MS) return;
    await new Promise((resolve) => setTimeout(resolve, CHECK_EVERY_MS));
  }
}

async function findEarlierBrowser(
  profileFolder: string,
): Promise<'listening' | 'exiting' | 'gone'> {
  if (process.platform === 'win32') {
    // Windows deletes this file with the browser's end, and not before.
    try {
      rmSync(join(profileFolder, 'lockfile'), { force: true });
      return 'gone';
    } catch {
      return 'listening';
    }
  }
  try {
    // A link to "<host name>-<process id>".
    const lock = readlinkSync(join(profileFolder, 'SingletonLock'));
    if (!isProcessAlive(Number(lock.split('-').at(-1)))) return 'gone';
  } catch {
    return 'gone';
  }
  return (await accepts(join(profileFolder, 'SingletonSocket'))) ? 'listening' : 'exiting';
}

/**
 * The folder was copied, or the computer renamed, while the browser ran or after a crash. The new browser
 * would ask about that in a dialog of its own.
 */
function removeForeignLock(profileFolder: string): void {
  const lock = join(profileFolder, 'SingletonLock');
  try {
    const isForeign = readlinkSync(lock).replace(/-\d+$/, '') !== hostname();
    if (isForeign && !SHARED_FILE_SYSTEMS.includes(statfsSync(profileFolder).type)) rmSync(lock);
  } catch {}
}

function accepts(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path, () => {
      socket.destroy();
      resolve(true);
    });
    socket.on('error', () => resolve(false));
  });
}
