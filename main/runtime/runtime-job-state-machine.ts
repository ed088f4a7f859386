import type { RuntimeClock } from './deterministic-clock.ts';

type RuntimeRejectReason =
  | 'BUDGET_EXCEEDED'
  | 'THERMAL_LIMIT'
  | 'OOM'
  | 'RECURSION_FUSE'
  | 'STALE_ADMISSION'
  | 'CAPABILITY_DENIED'
  | 'GRANT_STALE'
  | 'TIMEOUT';

type RuntimeJobState =
  | 'PENDING'
  | 'ADMITTED'
  | 'RUNNING'
  | 'CHECKPOINT_WRITING'
  | 'SUSPENDED'
  | 'CLEANING_UP'
  | 'COMPLETED'
  | 'FAILED'
  | 'REJECTED';

export interface RuntimeJobSnapshot {
  state: RuntimeJobState;
  admittedAt?: number;
  rejectReason?: RuntimeRejectReason;
}

export type RuntimeJobEvent =
  | { type: 'admit' | 'start' | 'checkpoint' | 'suspend' | 'resume' | 'finish' | 'cleanupDone' }
  | { type: 'deny'; reason: RuntimeRejectReason }
  | { type: 'fail'; reason?: RuntimeRejectReason };

/** How long an admitted job may wait for its start. */
const ADMISSION_TTL_MS = 5000;

const transitions: Record<
  RuntimeJobState,
  Partial<Record<RuntimeJobEvent['type'], RuntimeJobState>>
> = {
  PENDING: { admit: 'ADMITTED', deny: 'REJECTED' },
  ADMITTED: { start: 'RUNNING', deny: 'REJECTED' },
  RUNNING: { checkpoint: 'CHECKPOINT_WRITING', finish: 'CLEANING_UP', fail: 'CLEANING_UP' },
  CHECKPOINT_WRITING: { suspend: 'SUSPENDED', fail: 'CLEANING_UP' },
  SUSPENDED: { resume: 'PENDING' },
  CLEANING_UP: { cleanupDone: 'COMPLETED' },
  COMPLETED: {},
  FAILED: {},
  REJECTED: {},
};

/** Throws for an event that the state does not allow. */
export function transitionJobState(
  { state, admittedAt, rejectReason }: RuntimeJobSnapshot,
  event: RuntimeJobEvent,
  clock: RuntimeClock,
  admissionTtlMs = ADMISSION_TTL_MS,
): RuntimeJobSnapshot {
  const now = clock.now();
  const next = transitions[state][event.type];
  if (!next) throw new Error(`Invalid RuntimeJob transition: ${state} + ${event.type}`);
  if (next === 'ADMITTED') return { state: next, admittedAt: now };
  if (next === 'RUNNING' && now - (admittedAt ?? now) > admissionTtlMs) {
    return { state: 'REJECTED', rejectReason: 'STALE_ADMISSION' };
  }
  if (next === 'COMPLETED' && rejectReason) return { state: 'FAILED', rejectReason };
  return 'reason' in event && event.reason
    ? { state: next, rejectReason: event.reason }
    : { state: next };
}
