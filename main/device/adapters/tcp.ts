// TCP client sockets.
import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { promisify } from 'node:util';
import type { tcpActions } from '../../../contracts/app-bridge/actions/devices.ts';
import { DeviceError } from '../../../contracts/app-bridge/device-result.ts';
import {
  requireNetworkGrant,
  requireSocketCapability,
  resolveDestination,
  screenDestination,
  throwSocketError,
} from '../destinations.ts';
import { type DeviceHandlers, toBuffer } from '../device-call.ts';
import { Handles } from '../handles.ts';
import { ReceiveBuffer } from '../receive-buffer.ts';

const connections = new Handles<{
  socket: Socket;
  received: ReceiveBuffer<{ data: string; ts: number }>;
}>();
let lastId = 0;

export const tcpHandlers: DeviceHandlers<typeof tcpActions> = {
  async 'net.tcp.connect'({ host, port, timeoutMs, noDelay = false }, call) {
    const destination = await resolveDestination('tcp', host, port);
    requireSocketCapability(call, destination);
    screenDestination(call, destination);
    await requireNetworkGrant(call, destination);

    const handleId = `tcp-${++lastId}`;
    const socket = connect({ host: destination.address, port, noDelay }).on('error', () => {});
    const received = new ReceiveBuffer<{ data: string; ts: number }>();
    socket.on('data', (chunk: Buffer) => {
      received.append({ data: chunk.toString('base64'), ts: Date.now() }, chunk.length);
      if (received.isFull) socket.pause();
    });
    connections.add(call, handleId, { socket, received }, () => socket.destroy(closedError()));
    const timeOut = () =>
      socket.destroy(
        new DeviceError('CONNECT_TIMEOUT', `No answer from ${host}:${port}`, { retryable: true }),
      );
    const timer = timeoutMs ? setTimeout(timeOut, timeoutMs) : undefined;
    try {
      await once(socket, 'connect');
      return { handleId };
    } catch (error) {
      connections.close(call.appId, handleId);
      return throwSocketError(error);
    } finally {
      clearTimeout(timer);
    }
  },
  'net.tcp.connectTLS'() {
    throw new DeviceError('NOT_IMPLEMENTED', 'TLS_NOT_IMPLEMENTED: sockets are plain TCP only');
  },
  async 'net.tcp.send'({ handleId, data }, { appId }) {
    const { socket } = connections.get(appId, handleId);
    if (!socket.writable) throw closedError();
    await promisify<void>((done) => socket.write(toBuffer(data), done))().catch(throwSocketError);
    return null;
  },
  'net.tcp.drain'({ handleId }, { appId }) {
    const connection = connections.find(appId, handleId);
    connection?.socket.resume();
    return connection?.received.drain() ?? [];
  },
  'net.tcp.setNoDelay'({ handleId, flag }, { appId }) {
    connections.get(appId, handleId).socket.setNoDelay(flag);
    return null;
  },
  'net.tcp.isAlive': ({ handleId }, { appId }) =>
    connections.find(appId, handleId)?.socket.destroyed === false,
  'net.tcp.halfClose'({ handleId }, { appId }) {
    connections.get(appId, handleId).socket.end();
    return null;
  },
  'net.tcp.close'({ handleId }, { appId }) {
    connections.close(appId, handleId);
    return null;
  },
};

const closedError = () => new DeviceError('SOCKET_CLOSED', 'The connection is closed');
