// The registry of durable jobs: the schedule triggers of installed apps.
import { randomUUID } from 'node:crypto';
import { type RuntimeClock, SystemRuntimeClock } from './deterministic-clock.ts';
import { createJobIdentityHash, type JobIdentity } from './job-identity.ts';
import { type RuntimeJobSnapshot, transitionJobState } from './runtime-job-state-machine.ts';

/** Shared by all jobs of an app. For the numbers, 0 means the same as absent. */
export interface RuntimeJobPolicy {
  maxConcurrentRuns?: number | undefined;
  dedupeWindowSec?: number | undefined;
  maxRetries?: number | undefined;
  timeoutBehavior?: 'fail' | 'checkpoint_resume' | 'drop' | undefined;
  oomFallback?: 'reduce_model' | 'fail' | undefined;
}

interface RuntimeJobMutable {
  lastDispatchAt?: number;
  failedAttempts?: number;
}

export interface RuntimeJobRegistration {
  appId: string;
  taskId: string;
  identity: JobIdentity;
  /** Without one the job is never due. */
  intervalMs?: number | undefined;
  /** Not persisted. */
  policy?: RuntimeJobPolicy | undefined;
}

export interface RuntimeJob extends RuntimeJobRegistration {
  id: string;
  identityHash: string;
  nextRunAt?: number | undefined;
  enabled: boolean;
  snapshot: RuntimeJobSnapshot;
  createdAt: string;
  updatedAt: string;
  /** Not persisted. */
  runtime?: RuntimeJobMutable;
}

export interface RuntimeJobPersistence {
  save(job: RuntimeJob): void;
  delete(jobId: string): void;
  loadAll(): RuntimeJob[];
}

type UpgradePolicy = 'migrate' | 'reset' | 'block';

export class RuntimeJobScheduler {
  readonly #jobs = new Map<string, RuntimeJob>();
  readonly #clock: RuntimeClock;
  #store: RuntimeJobPersistence | undefined;

  constructor(clock: RuntimeClock = new SystemRuntimeClock()) {
    this.#clock = clock;
  }

  attachStore(store: RuntimeJobPersistence): void {
    this.#store = store;
    for (const job of store.loadAll()) this.#jobs.set(job.id, job);
  }

  /** A known identity keeps its job. Another interval counts from the last run. */
  register(registration: RuntimeJobRegistration): RuntimeJob {
    const identityHash = createJobIdentityHash(registration.identity);
    const known = this.list().findLast((job) => job.identityHash === identityHash);
    if (known) {
      known.policy = registration.policy ?? known.policy;
      const { intervalMs } = registration;
      if (intervalMs === known.intervalMs) return known;
      const lastRunAt = (known.nextRunAt ?? this.#clock.now()) - (known.intervalMs ?? 0);
      return this.#update(known, {
        intervalMs,
        nextRunAt: nextRunAfter(lastRunAt, { intervalMs }),
      });
    }
    const now = this.#clock.now();
    const createdAt = new Date(now).toISOString();
    return this.#add({
      ...registration,
      id: randomUUID(),
      identityHash,
      nextRunAt: nextRunAfter(now, registration),
      enabled: true,
      snapshot: { state: 'PENDING' },
      createdAt,
      updatedAt: createdAt,
      runtime: { failedAttempts: 0 },
    });
  }

  unregister(jobId: string): boolean {
    if (!this.#jobs.delete(jobId)) return false;
    this.#store?.delete(jobId);
    return true;
  }

  /** Makes these the app's only jobs: none after a deletion, the earlier ones after a rollback. */
  replaceAppJobs(appId: string, jobs: readonly RuntimeJob[]): void {
    for (const { id } of this.list(appId)) this.unregister(id);
    for (const job of jobs) this.#add(job);
  }

  list(appId?: string): RuntimeJob[] {
    return [...this.#jobs.values()].filter((job) => appId === undefined || job.appId === appId);
  }

  /** Throws if the policy blocks an upgrade; changes nothing. */
  assertUpgradeAllowed(appId: string, policy: UpgradePolicy | undefined): void {
    if (policy === 'block' && this.list(appId).length > 0) {
      throw new Error(
        `Durable jobs exist for ${appId}; upgradePolicy=block rejects package upgrade`,
      );
    }
  }

  applyUpgradePolicy(appId: string, policy: UpgradePolicy | undefined): void {
    this.assertUpgradeAllowed(appId, policy);
    if (policy === 'reset') this.replaceAppJobs(appId, []);
  }

  takeDueJobs(appId?: string): RuntimeJob[] {
    return this.list(appId).filter(({ id }) => this.takeDueJob(id));
  }

  /** Moves the next run forward before dispatch, so a throttled run is skipped, not postponed. */
  takeDueJob(jobId: string): RuntimeJob | null {
    const job = this.#require(jobId);
    const now = this.#clock.now();
    // After the clock was set back, the job would otherwise wait until it has caught up again.
    const latest = nextRunAfter(now, job);
    if (latest && (job.nextRunAt ?? 0) > latest) this.#update(job, { nextRunAt: latest });
    const isDue = job.nextRunAt !== undefined && job.nextRunAt <= now;
    if (!isDue || !job.enabled || job.snapshot.state !== 'PENDING') return null;
    return this.#update(job, { nextRunAt: latest });
  }

  admit(jobId: string): RuntimeJob {
    const job = this.#require(jobId);
    const snapshot = transitionJobState(job.snapshot, { type: 'admit' }, this.#clock);
    return this.#update(job, { snapshot });
  }

  countInFlight(appId: string): number {
    const states = this.list(appId).map(({ snapshot }) => snapshot.state);
    return states.filter((state) => state === 'RUNNING' || state === 'ADMITTED').length;
  }

  /** Why the job must be held back, or null if it may be dispatched. */
  shouldThrottle({ appId, policy, runtime }: RuntimeJob, nowMs: number): string | null {
    const { dedupeWindowSec, maxConcurrentRuns } = policy ?? {};
    if (dedupeWindowSec && runtime?.lastDispatchAt) {
      const elapsedSec = (nowMs - runtime.lastDispatchAt) / 1000;
      if (elapsedSec >= 0 && elapsedSec < dedupeWindowSec) {
        return `dedupe window ${dedupeWindowSec}s (${Math.round(elapsedSec)}s elapsed)`;
      }
    }
    const running = this.countInFlight(appId);
    return maxConcurrentRuns && running >= maxConcurrentRuns
      ? `maxConcurrentRuns ${maxConcurrentRuns} (${running} running)`
      : null;
  }

  recordDispatchSuccess(jobId: string, nowMs: number): void {
    const job = this.#jobs.get(jobId);
    if (job) job.runtime = { lastDispatchAt: nowMs, failedAttempts: 0 };
  }

  recordDispatchFailure(jobId: string): {
    attempt: number;
    maxRetries: number;
    shouldRetry: boolean;
  } {
    const job = this.#jobs.get(jobId);
    if (!job) return { attempt: 0, maxRetries: 0, shouldRetry: false };
    const attempt = (job.runtime?.failedAttempts ?? 0) + 1;
    job.runtime = { ...job.runtime, failedAttempts: attempt };
    const maxRetries = job.policy?.maxRetries ?? 0;
    return { attempt, maxRetries, shouldRetry: attempt <= maxRetries };
  }

  #add(job: RuntimeJob): RuntimeJob {
    this.#jobs.set(job.id, job);
    this.#store?.save(job);
    return job;
  }

  #update(job: RuntimeJob, change: Partial<RuntimeJob>): RuntimeJob {
    Object.assign(job, change, { updatedAt: new Date(this.#clock.now()).toISOString() });
    this.#store?.save(job);
    return job;
  }

  #require(jobId: string): RuntimeJob {
    const job = this.#jobs.get(jobId);
    if (!job) throw new Error(`Runtime job not found: ${jobId}`);
    return job;
  }
}

function nextRunAfter(
  now: number,
  { intervalMs }: Pick<RuntimeJobRegistration, 'intervalMs'>,
): number | undefined {
  return intervalMs ? now + intervalMs : undefined;
}
