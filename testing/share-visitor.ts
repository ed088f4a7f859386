// A visitor of a share, without a browser.
import { once } from 'node:events';
import { request } from 'node:http';
import { text } from 'node:stream/consumers';
import { SHARE_SUBPROTOCOL, SHARE_SUBPROTOCOL_PREFIX } from '@kivostrell/share-relay/protocol';
import { WebSocket } from 'ws';
import type { ShareRegistration } from '../contracts/ipc/share.ts';
import { REPLY_PART_MARK, type RpcResponse } from '../contracts/share/rpc.ts';

export interface Visitor {
  socket: WebSocket;
  /** `overrides` replaces members of the envelope. */
  call(method: string, args?: object, overrides?: object): Promise<RpcResponse>;
  /** Resolves with the close code. */
  closed: Promise<number>;
}

/** Rejects when the relay refuses the socket. */
export async function visit(
  { link, shareToken }: Pick<ShareRegistration, 'link' | 'shareToken'>,
  visitorId?: string,
): Promise<Visitor> {
  const socket = new WebSocket(`${link.wan.replace(/^http/, 'ws')}__rpc`, [
    SHARE_SUBPROTOCOL,
    SHARE_SUBPROTOCOL_PREFIX + Buffer.from(shareToken).toString('base64url'),
    ...(visitorId ? [`vid.${visitorId}`] : []),
  ]);
  const waiting = new Map<string, (reply: RpcResponse) => void>();
  let parts = '';
  socket.on('message', (data) => {
    const isPart = String(data).startsWith(REPLY_PART_MARK);
    parts += String(data).slice(isPart ? REPLY_PART_MARK.length : 0);
    if (isPart) return;
    const reply: RpcResponse = JSON.parse(parts);
    parts = '';
    waiting.get(reply.id)?.(reply);
    waiting.delete(reply.id);
  });
  const closed = new Promise<number>((resolve) => socket.once('close', resolve));
  await once(socket, 'open');
  socket.on('error', () => {});
  let lastId = 0;
  const call: Visitor['call'] = (method, args, overrides) =>
    new Promise((resolve) => {
      const id = String(++lastId);
      waiting.set(id, resolve);
      socket.send(JSON.stringify({ id, method, args, share_token: shareToken, ...overrides }));
    });
  return { socket, call, closed };
}

/** Sends the path exactly as given; `fetch` would normalize it. */
export async function getRaw(origin: string, path: string, headers: Record<string, string> = {}) {
  const [response] = await once(request(origin, { path, headers, agent: false }).end(), 'response');
  return { status: response.statusCode as number, body: await text(response) };
}
