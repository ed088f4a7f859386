// UDP sockets.
import { createSocket, type RemoteInfo, type Socket } from 'node:dgram';
import { once } from 'node:events';
import { promisify } from 'node:util';
import { networkSegmentOf } from '@kivostrell/node-kit/address-guard';
import type { udpActions } from '../../../contracts/app-bridge/actions/devices.ts';
import {
  requireListenGrant,
  requireNetworkGrant,
  requireSocketCapability,
  resolveDestination,
  screenDestination,
  throwSocketError,
} from '../destinations.ts';
import {
  type DeviceCall,
  type DeviceHandlers,
  requireCapability,
  toBuffer,
} from '../device-call.ts';
import { Handles } from '../handles.ts';
import { ReceiveBuffer } from '../receive-buffer.ts';

interface UdpSocket {
  socket: Socket;
  family: 4 | 6;
  received: ReceiveBuffer<{ msg: string; rinfo: RemoteInfo; ts: number }>;
  /** "Once" holds for the socket's life; otherwise every datagram would raise a prompt. */
  allowedTargets: Set<string>;
}

const sockets = new Handles<UdpSocket>();
let lastId = 0;

export const udpHandlers: DeviceHandlers<typeof udpActions> = {
  'net.udp.createSocket'({ type = 'udp4', reuseAddr = false }, call) {
    const handleId = `udp-${++lastId}`;
    const socket = createSocket({ type, reuseAddr });
    const family = type === 'udp4' ? 4 : 6;
    const udp: UdpSocket = {
      socket,
      family,
      received: new ReceiveBuffer(),
      allowedTargets: new Set(),
    };
    const hearsLan = call.capabilities.includes('lan_socket');
    socket.on('error', ({ message }) => console.warn(`[device-broker] ${handleId}: ${message}`));
    socket.on('message', (bytes, rinfo) => {
      // A send binds the socket on every interface, also for an app that may only use loopback.
      if (!hearsLan && networkSegmentOf(rinfo.address) !== 'localhost') return;
      const datagram = { msg: bytes.toString('base64'), rinfo, ts: Date.now() };
      udp.received.appendDroppingOldest(datagram, bytes.length);
    });
    sockets.add(call, handleId, udp, () => socket.close());
    return { handleId };
  },
  async 'net.udp.bind'({ handleId, port, address }, call) {
    const { socket } = sockets.get(call.appId, handleId);
    const isLoopback = /^(127(\.\d+){3}|::1)$/.test(address ?? '');
    requireCapability(call, isLoopback ? 'local_network' : 'lan_socket');
    if (!isLoopback) await requireListenGrant(call, 'udp', port);
    await Promise.try(() => once(socket.bind({ port, address }), 'listening')).catch(
      throwSocketError,
    );
    return { port: socket.address().port };
  },
  async 'net.udp.send'({ handleId, host, port, data }, call) {
    const udp = sockets.get(call.appId, handleId);
    const address = await admit(call, udp, host, port);
    const send = promisify<number>((done) => udp.socket.send(toBuffer(data), port, address, done));
    return send().catch(throwSocketError);
  },
  async 'net.udp.setBroadcast'({ handleId, flag }, call) {
    requireCapability(call, 'lan_socket');
    const { socket } = sockets.get(call.appId, handleId);
    await Promise.try(() => socket.setBroadcast(flag)).catch(throwSocketError);
    return null;
  },
  async 'net.udp.addMembership'({ handleId, address, interfaceAddress }, call) {
    requireCapability(call, 'lan_socket');
    const udp = sockets.get(call.appId, handleId);
    const group = await admit(call, udp, address, 0);
    await Promise.try(() => udp.socket.addMembership(group, interfaceAddress)).catch(
      throwSocketError,
    );
    return null;
  },
  'net.udp.drain': ({ handleId }, { appId }) =>
    sockets.find(appId, handleId)?.received.drain() ?? [],
  'net.udp.close'({ handleId }, { appId }) {
    sockets.close(appId, handleId);
    return null;
  },
};

async function admit(call: DeviceCall, udp: UdpSocket, host: string, port: number) {
  const destination = await resolveDestination('udp', host, port, udp.family);
  requireSocketCapability(call, destination);
  screenDestination(call, destination);
  if (!udp.allowedTargets.has(destination.target)) await requireNetworkGrant(call, destination);
  udp.allowedTargets.add(destination.target);
  return destination.address;
}
