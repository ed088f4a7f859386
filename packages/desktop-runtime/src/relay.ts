// For tests and development only: lets a runner drive the pages over the DevTools protocol and
// script the native dialogs.
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';
import type { Connection, Params } from './browser/protocol.ts';
import type { NativeSurfaces } from './surfaces/native-surfaces.ts';

export interface RelayHost {
  getConnection(): Connection;
  surfaces: NativeSurfaces;
}

export async function openRelay(file: string, host: RelayHost, port = 0): Promise<() => void> {
  // The path is a secret: whoever knows it controls the whole profile.
  const path = `/${randomBytes(24).toString('base64url')}`;
  const server = createServer((request, response) => {
    if (request.url === `${path}/surfaces`) answerSurfaces(request, response, host.surfaces);
    else if (request.url?.replace(/\/$/, '') === `${path}/json/version`) {
      response.end(JSON.stringify({ webSocketDebuggerUrl: address }));
    } else response.writeHead(404).end();
  });
  await once(server.listen(port, '127.0.0.1'), 'listening');
  const sockets = new WebSocketServer({ server, path });
  sockets.on('connection', (socket) => passOn(socket, host));
  const address = `ws://127.0.0.1:${(server.address() as AddressInfo).port}${path}`;
  // The mode applies only to a new file.
  rmSync(file, { force: true });
  writeFileSync(file, JSON.stringify({ address }), { mode: 0o600 });
  return () => {
    for (const socket of sockets.clients) socket.terminate();
    server.close();
    rmSync(file, { force: true });
  };
}

async function answerSurfaces(
  request: IncomingMessage,
  response: ServerResponse,
  surfaces: NativeSurfaces,
): Promise<void> {
  if (request.method === 'POST') {
    const { surface, answer } = JSON.parse(Buffer.concat(await request.toArray()).toString());
    surfaces.script(surface, answer);
  }
  response.end(JSON.stringify(surfaces.asked));
}

/** A separate session keeps the runner's protocol settings apart from ours. */
async function passOn(socket: WebSocket, host: RelayHost): Promise<void> {
  const connection = host.getConnection();
  const early: string[] = [];
  const keep = (text: unknown) => early.push(String(text));
  socket.on('message', keep);
  const root = await connection.attachToBrowser();

  const write = (message: Params) => socket.send(JSON.stringify(message));
  const follow = (sessionId: string) => {
    const session = sessionId === root.id ? root : connection.session(sessionId);
    const outerId = sessionId === root.id ? undefined : sessionId;
    session.onEvery((method, params) => {
      if (method === 'Target.attachedToTarget') follow(params.sessionId);
      write({ method, params: asPages(params), sessionId: outerId });
    });
  };
  follow(root.id as string);

  const receive = (text: unknown) => {
    const { id, method, params, sessionId } = JSON.parse(String(text));
    const resolve = (result: Params) => write({ id, sessionId, result: asPages(result) });
    const reject = ({ message }: Error) =>
      write({ id, sessionId, error: { code: -32000, message } });
    // Runners make every page believe that it has the focus, and would not see where keys really go.
    if (method === 'Emulation.setFocusEmulationEnabled') return resolve({});
    connection.ask({ method, resolve, reject }, params, sessionId ?? root.id);
  };
  socket.off('message', keep);
  socket.on('message', receive);
  for (const text of early) receive(text);
  socket.on('close', () => root.detach().catch(() => {}));
}

/** Test runners only look for targets of type `page`. */
function asPages(message: Params): Params {
  const rename = (info: Params) =>
    ['webview', 'app', 'other'].includes(info.type) ? { ...info, type: 'page' } : info;
  if (message.targetInfo) return { ...message, targetInfo: rename(message.targetInfo) };
  if (message.targetInfos) return { ...message, targetInfos: message.targetInfos.map(rename) };
  return message;
}
