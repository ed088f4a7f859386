// At most one holder drives the input of a partition, and none for longer than its time to live.
import { randomBytes } from 'node:crypto';
import { clamp } from './limits.ts';

export const DEFAULT_LEASE_TTL_MS = 30_000;

interface LeaseHandle {
  readonly partitionString: string;
  readonly token: string;
}

export class InputLeaseRegistry {
  readonly #leases = new Map<string, { token: string; owner: string; timer: NodeJS.Timeout }>();

  /** Undefined while anyone holds the partition's lease. */
  acquire(
    partitionString: string,
    owner: string,
    { ttlMs = DEFAULT_LEASE_TTL_MS, onExpire }: { ttlMs?: number; onExpire?(): void } = {},
  ): LeaseHandle | undefined {
    if (this.#leases.has(partitionString)) return undefined;
    const token = `lease_${randomBytes(16).toString('hex')}`;
    const expire = () => {
      console.warn(`[input-lease] the lease of ${owner} has expired`);
      this.#leases.delete(partitionString);
      onExpire?.();
    };
    const timer = setTimeout(expire, clamp(ttlMs, 1000, 300_000)).unref();
    this.#leases.set(partitionString, { token, owner, timer });
    return { partitionString, token };
  }

  /** False if the lease has expired: it may belong to another holder by now. */
  release({ partitionString, token }: LeaseHandle): boolean {
    const lease = this.#leases.get(partitionString);
    if (lease?.token !== token) return false;
    clearTimeout(lease.timer);
    return this.#leases.delete(partitionString);
  }
}

let registry: InputLeaseRegistry | undefined;
export const getInputLeaseRegistry = () => (registry ??= new InputLeaseRegistry());
