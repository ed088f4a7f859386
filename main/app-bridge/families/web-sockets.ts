// Outbound WebSockets. A socket belongs to the document that opened it and closes with it.
import { randomUUID } from 'node:crypto';
import { lookup as dnsLookup } from 'node:dns';
import type { LookupFunction } from 'node:net';
import {
  networkCapabilityForUrl,
  shouldBlockNetworkRequest,
} from '@kivostrell/node-kit/address-guard';
import { WebSocket } from 'ws';
import { webSocketActions } from '../../../contracts/app-bridge/actions/network.ts';
import type { ActionPayload } from '../../../contracts/app-bridge/actions.ts';
import { BridgeError } from '../../../contracts/app-bridge/errors.ts';
import type { PageEvents } from '../../../contracts/app-bridge/page-messages.ts';
import { RESOURCE_LIMITS } from '../../../contracts/limits.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { validateWebSocketUrl } from '../../../contracts/requests/network.ts';
import { RateLimit } from '../../core/rate-limit.ts';
import type { Caller } from '../../ipc/registry.ts';
import { type BridgeCall, defineFamily } from '../family.ts';
import { filterHeaders } from './request-headers.ts';

const { WS_MAX_MESSAGE_BYTES } = RESOURCE_LIMITS;
const handshakeTimeout = 30_000;
const sockets = new Map<string, WebSocket>();

const keyOf = (frame: Caller, channel: string) => `${frame.frameId} ${channel}`;

export const webSocketFamily = defineFamily(webSocketActions, {
  'ws.connect': connect,
  'ws.send': async ({ channel, data }, { frame }) => {
    const socket = sockets.get(keyOf(frame, channel));
    if (socket?.readyState !== WebSocket.OPEN) {
      throw new BridgeError('WS_ERROR', `WebSocket "${channel}" is not open`);
    }
    if (data.length > WS_MAX_MESSAGE_BYTES) throw new BridgeError('WS_ERROR', tooLarge(data));
    const error = await new Promise((resolve) => socket.send(data, resolve));
    if (error) throw new BridgeError('WS_ERROR', messageOf(error));
    return { ok: true };
  },
  'ws.close': ({ channel, code = 1000, reason = '' }, { frame }) => {
    if (Buffer.byteLength(reason) > 123) {
      throw new BridgeError('INVALID_ARGS', 'reason must not exceed 123 bytes');
    }
    sockets.get(keyOf(frame, channel))?.close(code, reason);
    return { ok: true };
  },
});

async function connect(request: ActionPayload<'ws.connect'>, { frame, capabilities }: BridgeCall) {
  const { url, protocols, headers, channel = randomUUID() } = request;
  assertReachable(url, capabilities);
  const { BlockedAddressError, connection } = await prepareConnection(url, capabilities);
  const key = keyOf(frame, channel);
  if (!frame.isAlive() || (sockets.get(key)?.readyState ?? WebSocket.CLOSED) <= WebSocket.OPEN) {
    throw new BridgeError('WS_ERROR', `WebSocket "${channel}" is already open`);
  }

  let socket: WebSocket;
  try {
    const options = { headers: filterHeaders(headers), ...connection, handshakeTimeout };
    socket = new WebSocket(url, protocols, options);
  } catch (error) {
    throw new BridgeError('WS_ERROR', messageOf(error) || 'Failed to create WebSocket');
  }
  sockets.set(key, socket);
  const stopWatching = frame.onGone(() => socket.terminate());
  socket.on('close', () => {
    stopWatching();
    if (sockets.get(key) === socket) sockets.delete(key);
  });

  await new Promise((resolve, reject) => {
    const fail = (message: string) => reject(new BridgeError('WS_ERROR', message));
    socket.on('open', resolve);
    socket.on('close', (code) => fail(`Connection failed (close code: ${code})`));
    socket.on('error', (error) =>
      error instanceof BlockedAddressError
        ? reject(new BridgeError('PERMISSION_DENIED', error.message))
        : fail('WebSocket connection failed'),
    );
    forwardEvents(socket, frame, channel);
  });
  return { connected: true as const, channel };
}

/** Through the user's proxy, or directly with each address checked. */
async function prepareConnection(url: string, capabilities: readonly string[]) {
  const [{ BlockedAddressError, checkProxiedHost, guardedLookup }, { findProxyAgent }] =
    await Promise.all([
      import('@kivostrell/node-kit/guarded-network'),
      import('@kivostrell/kivoagent/model/proxy'),
    ]);
  const target = new URL(new URL(url).href.replace(/^ws/, 'http'));
  const agent = networkCapabilityForUrl(target.href) ? undefined : await findProxyAgent(target);
  const guarded = guardedLookup(capabilities);
  if (!agent) return { BlockedAddressError, connection: { lookup: guarded } };
  await checkProxiedHost(target.hostname, capabilities).catch((error) => {
    throw new BridgeError('PERMISSION_DENIED', messageOf(error));
  });
  // The agent looks the proxy's own name up too, which is often this computer.
  const lookup: LookupFunction = (host, options, done) =>
    (host === target.hostname ? guarded : dnsLookup)(host, options, done);
  return { BlockedAddressError, connection: { agent, lookup } };
}

function assertReachable(url: string, capabilities: readonly string[]): void {
  const form = validateWebSocketUrl(url);
  if (!form.valid) throw new BridgeError('INVALID_ARGS', form.error);
  const decision = shouldBlockNetworkRequest(
    new URL(url).href.replace(/^ws/, 'http'),
    capabilities,
  );
  if (decision.blocked) {
    throw new BridgeError('PERMISSION_DENIED', `Request to ${url} blocked: ${decision.reason}`);
  }
}

function forwardEvents(socket: WebSocket, frame: Caller, channel: string): void {
  const inbound = new RateLimit(100, 1000);
  // The page may have closed the channel and opened it again while this socket was still closing.
  const isReplaced = () => (sockets.get(keyOf(frame, channel)) ?? socket) !== socket;
  // Deferred, so that the reply with the channel's name reaches the page before its first event.
  const emit = <E extends keyof PageEvents>(event: E, data: PageEvents[E]) =>
    void (isReplaced() || setImmediate(() => frame.send('kivo:event', { event, data })));
  const emitError = (error: string) => emit('ws:error', { channel, error });

  socket.on('open', () => emit('ws:open', { channel }));
  socket.on('error', () => emitError('WebSocket error'));
  socket.on('close', (code, reason) => emit('ws:close', { channel, code, reason: `${reason}` }));
  socket.on('message', (bytes: Buffer, isBinary) => {
    const excess = inbound.excess(channel);
    if (excess === 1) emitError('Inbound message rate limit exceeded (100/sec)');
    if (excess > 0) return;
    const data = isBinary ? bytes : bytes.toString();
    if (data.length > WS_MAX_MESSAGE_BYTES) emitError(tooLarge(data));
    else if (typeof data === 'string') emit('ws:message', { channel, data, type: 'text' });
    else emit('ws:message', { channel, data, type: 'binary' });
  });
}

const tooLarge = ({ length }: { length: number }) =>
  `Message too large (${length} bytes, max ${WS_MAX_MESSAGE_BYTES})`;
