// A lease pauses the desktop's automatic repairs of an app and locks other writers out.
import { getLeaseManager } from '../logs/leases.ts';
import { publicFactsOf } from './app-info.ts';
import { BridgeError, type BridgeRequest, optionalNumber, optionalText } from './http.ts';

export function listLeases() {
  return { ok: true, leases: getLeaseManager().listActive().map(publicFactsOf) } as const;
}

export function acquireLease({ appId, input }: BridgeRequest) {
  const held = getLeaseManager().inspect(appId);
  if (held) {
    const until = new Date(held.expiresAt).toISOString();
    throw new BridgeError(423, `E_LOCKED: app is leased until ${until}`, {
      lease: publicFactsOf(held),
    });
  }
  const owner = optionalText(input.owner) ?? 'cli:127.0.0.1';
  const lease = getLeaseManager().acquire(appId, { ttlMs: optionalNumber(input.ttlMs), owner });
  return { ok: true, lease } as const;
}

export function renewLease(request: BridgeRequest) {
  const ttlMs = optionalNumber(request.input.ttlMs);
  const result = getLeaseManager().renew(request.appId, presentedId(request), ttlMs);
  if (!result.ok) throw refusal(result.reason);
  return result;
}

export function releaseLease(request: BridgeRequest) {
  const result = getLeaseManager().release(request.appId, presentedId(request));
  if (!result.ok) throw refusal(result.reason);
  return result;
}

const presentedId = ({ input, leaseId }: BridgeRequest) =>
  optionalText(input.leaseId) ?? leaseId ?? '';

const refusal = (reason: string) => new BridgeError(409, `E_LEASE: ${reason}`, { reason });
