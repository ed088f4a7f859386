import { getLeaseManager, type Lease } from './leases.ts';

export type RepairOutcome = 'resolved' | 'failed';

type RepairDecision =
  | { allow: true }
  | {
      allow: false;
      reason: 'external_lease_held' | 'global_busy' | 'hourly_cap' | 'cooldown';
      /** The earliest time at which a retry can succeed. */
      nextEligibleAt: number;
    };

interface RunningRepair {
  app_id: string;
  signature: string;
  startedAt: number;
}

const COOLDOWN_MS = 300_000;
/** Added to the cooldown after no, one, two, and three or more failures in a row. */
const BACKOFF_MS = [0, 60_000, 120_000, 240_000] as const;
const HOURLY_CAP = 3;
const HOUR_MS = 3_600_000;
const busyRetryMs = 30_000;

/**
 * Decides whether an automatic repair of an app may start now, so that a burst of errors does not
 * cause a burst of repairs. Nothing is queued: a later error triggers a new decision. The caller
 * that starts a repair must also report its completion.
 */
export class RepairQueue {
  private running: RunningRepair | undefined;
  private readonly lastStarts = new Map<string, number>();
  private readonly failures = new Map<string, number>();
  private readonly startsByApp = new Map<string, number[]>();
  private readonly leaseOf: (appId: string, now: number) => Lease | undefined;

  constructor(leaseOf = (appId: string, now: number) => getLeaseManager().inspect(appId, now)) {
    this.leaseOf = leaseOf;
  }

  decide(appId: string, signature: string, now = Date.now()): RepairDecision {
    const lease = this.leaseOf(appId, now);
    if (lease) return refuse('external_lease_held', lease.expiresAt);
    if (this.running) return refuse('global_busy', now + busyRetryMs);

    const starts = this.recentStarts(appId, now);
    if (starts[0] !== undefined && starts.length >= HOURLY_CAP) {
      return refuse('hourly_cap', starts[0] + HOUR_MS);
    }

    const lastStart = this.lastStarts.get(signature);
    // The clock may have been set back since.
    if (lastStart === undefined || lastStart > now) return { allow: true };
    const failures = Math.min(this.failures.get(signature) ?? 0, BACKOFF_MS.length - 1);
    const unlocksAt = lastStart + COOLDOWN_MS + (BACKOFF_MS[failures] ?? 0);
    return now < unlocksAt ? refuse('cooldown', unlocksAt) : { allow: true };
  }

  markStarted(appId: string, signature: string, now = Date.now()): void {
    this.running = { app_id: appId, signature, startedAt: now };
    this.lastStarts.set(signature, now);
    this.startsByApp.set(appId, [...this.recentStarts(appId, now), now]);
  }

  markCompleted(appId: string, signature: string, outcome: RepairOutcome): void {
    const { running } = this;
    if (running && (running.app_id !== appId || running.signature !== signature)) {
      console.warn(
        `[repair-queue] markCompleted mismatch — running=${running.app_id}::${running.signature}, got ${appId}::${signature}`,
      );
    }
    // Also after a mismatch: a stray report must not block the queue for good.
    this.running = undefined;
    if (outcome === 'resolved') this.failures.delete(signature);
    else this.failures.set(signature, (this.failures.get(signature) ?? 0) + 1);
  }

  snapshot(now = Date.now()): {
    running: Readonly<RunningRepair> | undefined;
    activeSignatures: number;
    hourlyPerApp: Record<string, number>;
  } {
    const counts = [...this.startsByApp.keys()].map(
      (appId) => [appId, this.recentStarts(appId, now).length] as const,
    );
    return {
      running: this.running,
      activeSignatures: this.failures.size,
      hourlyPerApp: Object.fromEntries(counts),
    };
  }

  /** The app's starts within the last hour; forgets the older ones. */
  private recentStarts(appId: string, now: number): number[] {
    const starts = (this.startsByApp.get(appId) ?? []).filter(
      (start) => Math.abs(now - start) < HOUR_MS,
    );
    if (starts.length > 0) this.startsByApp.set(appId, starts);
    else this.startsByApp.delete(appId);
    return starts;
  }
}

function refuse(
  reason: Extract<RepairDecision, { allow: false }>['reason'],
  nextEligibleAt: number,
): RepairDecision {
  return { allow: false, reason, nextEligibleAt };
}
