// An external program can lease an app while it works on it. Leases are kept in memory only.
import { randomBytes } from 'node:crypto';
import { sanitizeAppId } from '../app-home/app-paths.ts';

export interface Lease {
  readonly appId: string;
  /** A secret known only to the holder. */
  readonly leaseId: string;
  readonly acquiredAt: number;
  /** The time in milliseconds at which the lease expires. */
  readonly expiresAt: number;
  /** The holder's name, for auditing. */
  readonly owner?: string;
}

type LeaseRenewResult =
  { ok: true; lease: Lease } | { ok: false; reason: 'no_lease' | 'lease_mismatch' | 'expired' };

type LeaseReleaseResult = { ok: true } | { ok: false; reason: 'no_lease' | 'lease_mismatch' };

const DEFAULT_TTL_MS = 120_000;
const MIN_TTL_MS = 30_000;
const MAX_TTL_MS = 600_000;

export class LeaseHeldError extends Error {
  override readonly name = 'LeaseHeldError';
  readonly lease: Lease;

  constructor(lease: Lease) {
    super(`app lease already held (expires ${new Date(lease.expiresAt).toISOString()})`);
    this.lease = lease;
  }
}

export class LeaseManager {
  private readonly leases = new Map<string, Lease>();

  /** Throws `LeaseHeldError` while somebody holds the app. */
  acquire(
    appId: string,
    { ttlMs, owner }: { ttlMs?: number; owner?: string } = {},
    now = Date.now(),
  ): Lease {
    const held = this.inspect(appId, now);
    if (held) throw new LeaseHeldError(held);
    const lease: Lease = {
      appId: sanitizeAppId(appId),
      leaseId: randomBytes(32).toString('hex'),
      acquiredAt: now,
      expiresAt: now + clampTtl(ttlMs),
      ...(owner !== undefined && { owner }),
    };
    this.leases.set(lease.appId, lease);
    return lease;
  }

  renew(appId: string, leaseId: string, ttlMs?: number, now = Date.now()): LeaseRenewResult {
    const held = this.leases.get(sanitizeAppId(appId));
    if (!held) return { ok: false, reason: 'no_lease' };
    if (!this.inspect(appId, now)) return { ok: false, reason: 'expired' };
    if (held.leaseId !== leaseId) return { ok: false, reason: 'lease_mismatch' };
    const lease = { ...held, expiresAt: now + clampTtl(ttlMs) };
    this.leases.set(lease.appId, lease);
    return { ok: true, lease };
  }

  release(appId: string, leaseId: string): LeaseReleaseResult {
    const held = this.leases.get(sanitizeAppId(appId));
    if (!held) return { ok: false, reason: 'no_lease' };
    if (held.leaseId !== leaseId) return { ok: false, reason: 'lease_mismatch' };
    this.leases.delete(held.appId);
    return { ok: true };
  }

  releaseAll(): void {
    this.leases.clear();
  }

  listActive(now = Date.now()): Lease[] {
    return [...this.leases.values()].filter((lease) => lease.expiresAt > now);
  }

  /** The app's lease, unless it has expired. */
  inspect(appId: string, now = Date.now()): Lease | undefined {
    const lease = this.leases.get(sanitizeAppId(appId));
    // After the clock was set back, the lease would last that much longer.
    const leftMs = (lease?.expiresAt ?? 0) - now;
    if (!lease || (leftMs > 0 && leftMs <= MAX_TTL_MS)) return lease;
    this.leases.delete(lease.appId);
    return undefined;
  }

  isLocked(appId: string, now = Date.now()): boolean {
    return this.inspect(appId, now) !== undefined;
  }

  /** Removes expired leases and returns their number. */
  gc(now = Date.now()): number {
    const ended = [...this.leases.values()].filter((lease) => lease.expiresAt <= now);
    for (const lease of ended) this.leases.delete(lease.appId);
    if (ended.length > 0) console.log(`[lease] gc evicted ${ended.length} expired lease(s)`);
    return ended.length;
  }
}

let manager: LeaseManager | undefined;
export function getLeaseManager(): LeaseManager {
  manager ??= new LeaseManager();
  return manager;
}

/** Returns a function that stops the timer. */
export function startLeaseGcTimer(intervalMs = MIN_TTL_MS): () => void {
  const timer = setInterval(() => getLeaseManager().gc(), intervalMs);
  timer.unref();
  return () => clearInterval(timer);
}

function clampTtl(ttlMs: number | undefined): number {
  if (typeof ttlMs !== 'number' || !Number.isFinite(ttlMs)) return DEFAULT_TTL_MS;
  return Math.min(Math.max(Math.floor(ttlMs), MIN_TTL_MS), MAX_TTL_MS);
}
