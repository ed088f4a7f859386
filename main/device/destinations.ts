// The checks before traffic leaves, in their order: capability, blocklist, scan limiter, grant.
import { lookup } from 'node:dns/promises';
import { type NetworkSegment, networkSegmentOf } from '@kivostrell/node-kit/address-guard';
import { DeviceError } from '../../contracts/app-bridge/device-result.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { audit } from './audit-log.ts';
import { type DeviceCall, requireCapability } from './device-call.ts';
import { requireGrant, showBlockedNotice } from './permission-prompt.ts';
import { checkAndRecord } from './scan-limiter.ts';
import { netTargetKey } from './target-keys.ts';

/** Remote login, file sharing and mDNS. */
export const BLOCKED_PORTS = [22, 23, 135, 136, 137, 138, 139, 445, 3389, 5353];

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
    void showBlockedNotice(appId, reason);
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

/** `purpose` completes the sentence "The app asks to …". */
export function requireNetworkGrant(
  call: DeviceCall,
  { protocol, address, port, target }: Destination,
  purpose = `连接 ${protocol.toUpperCase()} ${address}:${port}`,
): Promise<void> {
  const detail = `应用「${call.appId}」请求${purpose}`;
  return requireGrant(call, { category: 'network', target, title: '授权网络访问', detail });
}

/** The grant to receive from the whole LAN on a port. */
export const requireListenGrant = (call: DeviceCall, protocol: 'tcp' | 'udp', port: number) =>
  requireNetworkGrant(
    call,
    destinationAt(protocol, '0.0.0.0', port, 'private'),
    `在 ${protocol.toUpperCase()} 端口 ${port} 上接受局域网连接`,
  );

export function throwSocketError(error: unknown): never {
  if (error instanceof DeviceError) throw error;
  throw new DeviceError('SOCKET_ERROR', messageOf(error), { retryable: true });
}
