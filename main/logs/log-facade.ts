import type {
  ErrorSample,
  FeedbackEvent,
  LifecycleEvent,
  ViolationEntry,
} from '../../contracts/log-events.ts';
import { readAppRevFast, sanitizeAppId } from '../app-branch/app-paths.ts';
import type { AppHealthMonitor } from './app-health.ts';
import { appendFeedbackEvent, appendLifecycleEvent, appendViolationsScan } from './app-logs.ts';
import { RepairQueue } from './repair-queue.ts';
import { createRuntimeErrorsPipeline, type RuntimeErrorObserver } from './runtime-errors.ts';
import type { AppSeqAllocator } from './sequence.ts';

/** The one way to an app's logs. Nothing here fails its caller; an empty app id writes nothing. */
export interface LogFacade {
  lifecycle(appId: string, event: LifecycleEvent, source?: 'main' | 'renderer'): void;
  feedback(appId: string, event: FeedbackEvent, source?: 'main' | 'renderer' | 'agent'): void;
  /** Folded with its like for up to a minute before it is written. */
  runtimeError(appId: string, sample: ErrorSample): void;
  violations(appId: string, contentHash: string, violations: ViolationEntry[]): void;
  /** Writes the folded errors now. */
  flushErrors(): void;
  getRepairQueue(): RepairQueue;
  /** Up to two seconds old and not checked against the revision log. */
  getAppRevSnapshot(appId: string): number;
  /** Answers what removes the observer. */
  registerErrorObserver(observer: RuntimeErrorObserver): () => void;
}

const revCacheMs = 2_000;

/** The process has one, see `getLogFacade`. */
export function createLogFacade(
  allocator: AppSeqAllocator,
  health?: Pick<AppHealthMonitor, 'scheduleRecompute'>,
): LogFacade {
  const observers: RuntimeErrorObserver[] = [];
  if (health) observers.push((fold) => health.scheduleRecompute(fold.app_id));
  const runtimeErrors = createRuntimeErrorsPipeline(allocator, observers);
  const repairQueue = new RepairQueue();
  const revs = new Map<string, { rev: number; readAt: number }>();

  function revOf(id: string): number {
    const known = revs.get(id);
    if (known && Date.now() - known.readAt < revCacheMs) return known.rev;
    const rev = readAppRevFast(id);
    revs.set(id, { rev, readAt: Date.now() });
    return rev;
  }

  return {
    lifecycle(appId, event, source) {
      const id = sanitizeAppId(appId);
      if (id) appendLifecycleEvent(allocator, id, revOf(id), event, source);
    },
    feedback(appId, event, source) {
      const id = sanitizeAppId(appId);
      if (id) appendFeedbackEvent(allocator, id, revOf(id), event, source);
    },
    runtimeError(appId, sample) {
      const id = sanitizeAppId(appId);
      if (id) runtimeErrors.record(id, revOf(id), sample);
    },
    violations(appId, contentHash, violations) {
      const id = sanitizeAppId(appId);
      if (id) appendViolationsScan(allocator, id, revOf(id), contentHash, violations);
    },
    flushErrors: () => runtimeErrors.flushAll(),
    getRepairQueue: () => repairQueue,
    getAppRevSnapshot(appId) {
      const id = sanitizeAppId(appId);
      return id ? revOf(id) : 0;
    },
    registerErrorObserver(observer) {
      observers.push(observer);
      return () => {
        const index = observers.indexOf(observer);
        if (index >= 0) observers.splice(index, 1);
      };
    },
  };
}
