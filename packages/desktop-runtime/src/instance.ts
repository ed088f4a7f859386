// The single-instance lock of a profile. The first process listens on a socket named after a key in
// the profile; a second one sends its arguments there and exits.
import { createHash, randomBytes } from 'node:crypto';
import { existsSync, linkSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export interface OtherLaunch {
  args: string[];
  workingFolder: string;
}

/** False while the program is quitting: the other process then waits for its end. */
type AcceptLaunch = (launch: OtherLaunch) => boolean;

const RETRY_MS = 100;
const MAX_SOCKET_PATH = 103;
/** More than any system allows for arguments. On Linux, every user can reach the socket. */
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
    if (server) return () => server.close();
    const launch: OtherLaunch = { args: process.argv.slice(2), workingFolder: process.cwd() };
    const answer = await notify(name, launch);
    if (answer === 'heard') return undefined;
    if (answer === 'quitting') await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    // No listener: the socket file is stale after a crash, or its owner has just exited.
    else if (process.platform === 'darwin') rmSync(name, { force: true });
  }
}

function socketName(profileFolder: string): string {
  const keyFile = join(profileFolder, 'instance-key');
  if (!existsSync(keyFile)) writeKey(keyFile);
  const hash = createHash('sha256').update(readFileSync(keyFile)).digest('hex').slice(0, 32);
  // Named pipes and abstract sockets vanish with their owner; macOS needs a socket file. It deletes
  // those in the temporary folder after three days.
  if (process.platform === 'win32') return `\\\\.\\pipe\\desktop-${hash}`;
  if (process.platform === 'linux') return `\0desktop-${hash}`;
  const file = join(profileFolder, 'instance');
  return Buffer.byteLength(file) <= MAX_SOCKET_PATH ? file : join(tmpdir(), `desktop-${hash}`);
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
