// Starts this machine's browser for the program that stands in for it under Wine.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { findBrowser } from '@kivostrell/desktop-runtime/browser/find-browser';

export async function startBrowserRelay(prefix: string) {
  const program = findBrowser(process.env.KIVOSTRELL_BROWSER);
  const server = createServer((socket) => void relay(socket, program, prefix));
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  return { port, close: () => server.close() };
}

async function relay(socket: Socket, program: string, prefix: string): Promise<void> {
  socket.setNoDelay(true);
  let head = Buffer.alloc(0);
  // The list of arguments ends with an empty one.
  while (!head.includes('\0\0')) {
    const [chunk] = await once(socket, 'data');
    head = Buffer.concat([head, chunk]);
  }
  socket.pause();
  const end = head.indexOf('\0\0');
  const args = head.subarray(0, end).toString().split('\0');
  const browser = spawn(program, [...args.map((one) => toUnixPath(one, prefix)), '--no-sandbox'], {
    env: { ...process.env, HOME: prefix },
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
  const [, , , commands, events] = browser.stdio;
  (commands as Writable).write(head.subarray(end + 2));
  socket.pipe(commands as Writable);
  (events as Readable).pipe(socket);
  // Whichever side ends first takes the other with it.
  for (const stream of [socket, commands, events]) stream?.on('error', () => browser.kill());
}

const toUnixPath = (argument: string, prefix: string) =>
  argument.replace(/([A-Za-z]):\\(.*)/, (_, drive, path) =>
    join(prefix, 'dosdevices', `${drive.toLowerCase()}:`, path.replaceAll('\\', '/')),
  );
