// WebSocket servers through which peers on the LAN reach an app.
import { once } from 'node:events';
import { WebSocket, WebSocketServer } from 'ws';
import { BridgeError } from '../../contracts/app-bridge/errors.ts';
import type { PageEvents } from '../../contracts/app-bridge/page-messages.ts';
import { RESOURCE_LIMITS } from '../../contracts/limits.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { RateLimit } from '../core/rate-limit.ts';
import { requireListenGrant } from './destinations.ts';
import type { DeviceCall } from './device-call.ts';
import { Handles } from './handles.ts';

const { WS_MAX_LISTEN_PORTS, WS_MAX_INBOUND_CONNECTIONS, WS_MAX_MESSAGE_BYTES } = RESOURCE_LIMITS;
const lanAddress =
  /^((10\.\d{1,3}|172\.(1[6-9]|2\d|3[01])|192\.168)(\.\d{1,3}){2}$|::1$|fd[0-9a-f]{2}:)/i;

type Connections = Map<string, WebSocket>;
type Emit = <E extends keyof PageEvents>(event: E, data: PageEvents[E]) => void;

const servers = new Handles<Connections>();
const keyOf = (appId: string, port: number) => `${appId}::${port}`;
let lastConnection = 0;

export const isLanAddress = (address: string) => lanAddress.test(address.replace(/^::ffff:/, ''));

export const isPortAllowed = (port: number, listenPorts: unknown) =>
  Array.isArray(listenPorts) &&
  listenPorts.some((one) => (Array.isArray(one) ? one[0] <= port && port <= one[1] : one === port));

export async function startListenServer(call: DeviceCall, port: number, path?: string) {
  const { appId, frame } = call;
  await requireListenGrant(call, 'tcp', port).catch((error) => {
    throw new BridgeError('PERMISSION_DENIED', messageOf(error));
  });
  if (servers.find(appId, keyOf(appId, port))) {
    throw new BridgeError('PORT_IN_USE', `App ${appId} is already listening on port ${port}`);
  }
  if (servers.listOf(appId).length >= WS_MAX_LISTEN_PORTS) {
    throw new BridgeError(
      'LIMIT_EXCEEDED',
      `Max ${WS_MAX_LISTEN_PORTS} listen ports per app exceeded`,
    );
  }
  // The limit for text counts UTF-16 units, each of which takes up to three bytes.
  const maxPayload = 3 * WS_MAX_MESSAGE_BYTES + 3;
  const server = new WebSocketServer({ host: '0.0.0.0', port, path, maxPayload });
  const connections: Connections = new Map();
  const emit: Emit = (event, data) => void frame.send('kivo:event', { event, data });
  server.on('error', ({ message }) => emit('ws:listen:error', { port, error: message }));
  server.on(
    'connection',
    (socket, { socket: { remoteAddress = '' }, headers: { origin = '' } }) => {
      socket.on('error', () => {});
      if (!isLanAddress(remoteAddress)) return socket.close(1008, 'non-lan');
      if (connections.size >= WS_MAX_INBOUND_CONNECTIONS) return socket.close(1013, 'capacity');
      const connId = `wsl-${(++lastConnection).toString(36)}`;
      connections.set(
        connId,
        socket.on('close', () => connections.delete(connId)),
      );
      forwardEvents(socket, { port, connId }, emit);
      emit('ws:listen:connection', { port, connId, remoteAddr: remoteAddress, origin });
    },
  );
  servers.add(call, keyOf(appId, port), connections, () => {
    for (const socket of server.clients) socket.close(1001, 'server_stopped');
    server.close();
  });
  await once(server, 'listening').catch((error) => {
    stopListenServer(appId, port);
    throw new BridgeError('LISTEN_ERROR', messageOf(error));
  });
  return { port };
}

function forwardEvents(socket: WebSocket, peer: { port: number; connId: string }, emit: Emit) {
  const inbound = new RateLimit(100, 1000);
  const emitError = (error: string) => emit('ws:listen:error', { ...peer, error });
  socket.on('error', () => emitError('Connection error'));
  socket.on('close', (code, reason) =>
    emit('ws:listen:close', { ...peer, code, reason: `${reason}` }),
  );
  socket.on('message', (bytes: Buffer, isBinary) => {
    const excess = inbound.excess(peer.connId);
    if (excess === 1) emitError('Inbound message rate limit exceeded (100/sec)');
    if (excess > 0) return;
    const message = isBinary
      ? ({ type: 'binary', data: bytes } as const)
      : ({ type: 'text', data: `${bytes}` } as const);
    const { length } = message.data;
    if (length <= WS_MAX_MESSAGE_BYTES) return emit('ws:listen:message', { ...peer, ...message });
    emitError(
      `Message too large (${length} ${isBinary ? 'bytes' : 'chars'}, max ${WS_MAX_MESSAGE_BYTES})`,
    );
  });
}

export async function listenSend(appId: string, port: number, connId: string, data: unknown) {
  const connections = servers.find(appId, keyOf(appId, port));
  if (!connections) throw new BridgeError('NOT_LISTENING', `No server on port ${port}`);
  const socket = connections.get(connId);
  if (socket?.readyState !== WebSocket.OPEN) {
    throw new BridgeError('NOT_CONNECTED', `connId "${connId}" not connected`);
  }
  const message =
    typeof data === 'string' || data instanceof Uint8Array ? data : JSON.stringify(data ?? null);
  if (message.length > WS_MAX_MESSAGE_BYTES) {
    throw new BridgeError('MESSAGE_TOO_LARGE', `${message.length} > ${WS_MAX_MESSAGE_BYTES}`);
  }
  const error = await new Promise((resolve) => socket.send(message, resolve));
  if (error) throw new BridgeError('SEND_ERROR', messageOf(error));
  return true as const;
}

export function listenCloseConn(appId: string, port: number, connId: string): true {
  servers.find(appId, keyOf(appId, port))?.get(connId)?.close(1000, 'closed_by_app');
  return true;
}

export function stopListenServer(appId: string, port: number): true {
  servers.close(appId, keyOf(appId, port));
  return true;
}
