// Lets the agent's scripts raise a desktop notification: they run the command in
// KIVOSTRELL_DESKTOP_NOTIFY_CMD, which posts to a loopback endpoint with this start's token.
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { isProcessAlive } from '@kivostrell/node-kit/process-tree';
import type { HookNotification } from '../../contracts/ipc/runtime.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { getDesktop } from '../core/desktop.ts';
import { showMainWindow } from '../core/main-window.ts';
import { getDotFolder } from '../core/paths.ts';
import { buildHelperScript, buildHelperScriptWin } from './notify-helper.ts';

interface NotifyBridgeHandle {
  port: number;
  helperPath: string;
  /** The helper is gone before this first waits. */
  close(): Promise<void>;
}

type Broadcast = (notification: HookNotification) => void;

const MAX_TITLE_CHARS = 200;
const MAX_BODY_CHARS = 4000;
const MAX_REQUEST_BYTES = 16_384;
const tag = '[notify-bridge]';

/** Undefined if the bridge cannot start; scripts then fall back to their own means. */
export async function initNotifyBridge(
  broadcast: Broadcast,
): Promise<NotifyBridgeHandle | undefined> {
  const token = randomBytes(24).toString('hex');
  const folder = join(getDotFolder(), 'runtime');
  const isWindows = process.platform === 'win32';
  const helperPath = join(folder, `notify-helper-${process.pid}.${isWindows ? 'cmd' : 'sh'}`);
  const server = createServer((request, response) => serve(request, response, token, broadcast));
  let failure = 'cannot create runtime dir:';
  try {
    await mkdir(folder, { recursive: true });
    failure = 'listen failed:';
    await once(server.listen(0, '127.0.0.1'), 'listening');
    server.on('error', (error) => console.warn(`${tag} http error:`, error.message));
    const { port } = server.address() as AddressInfo;
    failure = 'write helper failed:';
    await removeStaleHelpers(folder);
    const script = (isWindows ? buildHelperScriptWin : buildHelperScript)(port, token);
    await writeFile(helperPath, script, { mode: 0o700, flag: 'wx' });

    process.env.KIVOSTRELL_DESKTOP_NOTIFY_CMD = helperPath;
    console.log(`${tag} listening on 127.0.0.1:${port}, helper=${helperPath}`);
    const close = async () => {
      delete process.env.KIVOSTRELL_DESKTOP_NOTIFY_CMD;
      server.close().closeAllConnections();
      rmSync(helperPath, { force: true });
      await once(server, 'close');
    };
    return { port, helperPath, close };
  } catch (error) {
    console.warn(`${tag} ${failure}`, messageOf(error));
    server.close();
    return undefined;
  }
}

/** Those of killed desktops, including an earlier one that had this process's id. */
async function removeStaleHelpers(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const pid = Number(/^notify-helper-(\d+)\./.exec(name)?.[1]);
    if (pid === process.pid || (pid && !isProcessAlive(pid))) {
      await rm(join(folder, name), { force: true });
    }
  }
}

function serve(
  request: IncomingMessage,
  response: ServerResponse,
  token: string,
  broadcast: Broadcast,
): void {
  const answer = (status: number) => void response.writeHead(status).end();
  request.on('error', () => {});
  if (request.method !== 'POST' || request.url !== '/notify') answer(404);
  else if (!constantTimeEq(String(request.headers['x-kivostrell-token']), token)) answer(401);
  if (response.writableEnded) return;

  let received = Buffer.alloc(0);
  request.on('data', (chunk: Buffer) => {
    if (response.writableEnded) return;
    received = Buffer.concat([received, chunk]);
    if (received.length > MAX_REQUEST_BYTES) response.writeHead(413, { connection: 'close' }).end();
  });
  request.on('end', () => {
    if (response.writableEnded) return;
    const form = new URLSearchParams(received.toString());
    const title = (form.get('title') ?? '').slice(0, MAX_TITLE_CHARS).trim();
    const body = (form.get('body') ?? '').slice(0, MAX_BODY_CHARS).trim();
    if (!title && !body) return answer(400);
    attempt('Notification show', () =>
      getDesktop().notify({
        title: title || 'KivoAgent',
        body: body || title,
        onClick: () => void showMainWindow().catch(() => {}),
      }),
    );
    attempt('broadcast', () => broadcast({ title, body, receivedAt: Date.now() }));
    answer(204);
  });
}

function attempt(name: string, step: () => unknown): void {
  try {
    step();
  } catch (error) {
    console.warn(`${tag} ${name} failed:`, messageOf(error));
  }
}

function constantTimeEq(one: string, other: string): boolean {
  const [given, expected] = [Buffer.from(one), Buffer.from(other)];
  return given.length === expected.length && timingSafeEqual(given, expected);
}
