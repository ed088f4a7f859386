// The checks before traffic leaves, in their order: capability, blocklist, scan limiter, grant.
import { lookup } from 'node:dns/promises';
import { type NetworkSegment, networkSegmentOf } from '@kivostrell/node-kit/address-guard';
import { DeviceError } from '../../contracts/app-bridge/device-result.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { audit } from './audit-log.ts';
import { type DeviceCall, requireCapability } from './device-call.ts';
import { type LocalizedText, requireGrant, showBlockedNotice } from './permission-prompt.ts';
import { checkAndRecord } from './scan-limiter.ts';
import { netTargetKey } from './target-keys.ts';

/** Remote login, file sharing and mDNS. */
const BLOCKED_PORTS = [22, 23, 135, 136, 137, 138, 139, 445, 3389, 5353];

export interface Destination {
  protocol: 'tcp' | 'udp';
  /** Connect to this very address: a second lookup might give another. */
  address: string;
  port: number;
  segment: NetworkSegment;
  target: string;
}

export function destinationAt(
  protocol: 'tcp' | 'udp',
  address: string,
  port: number,
  segment = networkSegmentOf(address),
): Destination {
  return {
    protocol,
    address,
    port,
    segment,
    target: netTargetKey(protocol, address, port, segment),
  };
}

export async function resolveDestination(
  protocol: 'tcp' | 'udp',
  host: string,
  port: number,
  family: 0 | 4 | 6 = 0,
): Promise<Destination> {
  const { address } = await lookup(host, { family, order: 'ipv4first' }).catch(throwSocketError);
  return destinationAt(protocol, address, port);
}

export function requireSocketCapability(call: DeviceCall, { segment }: Destination): void {
  requireCapability(call, segment === 'localhost' ? 'local_network' : 'lan_socket');
  if (segment === 'broadcast') requireCapability(call, 'lan_broadcast');
}

/** Throws for a blocked port, and for an app that is scanning. */
export function screenDestination({ appId }: DeviceCall, destination: Destination): void {
  const { protocol, address, port, segment, target } = destination;
  const denial = { action: `net.${protocol}`, appId, target, outcome: 'deny' } as const;
  if (protocol === 'tcp' && BLOCKED_PORTS.includes(port)) {
    const reason = `Port ${port} is on the default blocklist`;
    audit({ category: 'blocklist', ...denial, code: 'DENIED_BLOCKED_PORT' });
    void showBlockedNotice(appId, { en: reason, zh: `端口 ${port} 在默认阻止列表中` });
    throw new DeviceError('DENIED_BLOCKED_PORT', reason);
  }
  if (segment === 'localhost') return;
  const decision = checkAndRecord(appId, address, segment === 'broadcast' ? segment : 'unicast');
  if (decision.allowed) return;
  const code = 'DENIED_SCAN_DETECTED';
  if (decision.reason === 'SCAN_DETECTED') audit({ category: 'rate-limit', ...denial, code });
  const hint = `Too many hosts were contacted; try again in ${decision.cooldownSecondsRemaining} s`;
  throw new DeviceError(code, hint, { retryable: true });
}

/** `request` completes the sentence "The app asks to …". */
export function requireNetworkGrant(
  call: DeviceCall,
  { protocol, address, port, target }: Destination,
  request: LocalizedText = {
    en: `connect to ${address}:${port} over ${protocol.toUpperCase()}`,
    zh: `连接 ${protocol.toUpperCase()} ${address}:${port}`,
  },
): Promise<void> {
  const title = { en: 'Allow access to the network?', zh: '授权网络访问' };
  return requireGrant(call, { category: 'network', target, title, request });
}

/** The grant to receive from the whole LAN on a port. */
export const requireListenGrant = (call: DeviceCall, protocol: 'tcp' | 'udp', port: number) =>
  requireNetworkGrant(call, destinationAt(protocol, '0.0.0.0', port, 'private'), {
    en: `accept connections from your local network on ${protocol.toUpperCase()} port ${port}`,
    zh: `在 ${protocol.toUpperCase()} 端口 ${port} 上接受局域网连接`,
  });

export function throwSocketError(error: unknown): never {
  if (error instanceof DeviceError) throw error;
  throw new DeviceError('SOCKET_ERROR', messageOf(error), { retryable: true });
}
