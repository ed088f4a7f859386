import { MAIN_CHAT_APP_ID, SHELL_APP_ID } from '../../contracts/engine/vocabulary.ts';
import type {
  ErrorSample,
  FeedbackEvent,
  LifecycleEvent,
  ViolationEntry,
} from '../../contracts/log-events.ts';
import { isTrialCopyId } from '../../contracts/package/trial-copy-id.ts';
import { getActiveAppMode, readAppRevFast, sanitizeAppId } from '../app-home/app-paths.ts';
import { originalIdOf } from '../app-home/trial-copies.ts';
import type { AppHealthMonitor } from './app-health.ts';
import { appendAppEvent } from './app-logs.ts';
import type { LogFile, LogSource } from './envelope.ts';
import { RepairQueue } from './repair-queue.ts';
import {
  appendAppErrors,
  createRuntimeErrorsPipeline,
  type RuntimeErrorObserver,
} from './runtime-errors.ts';
import type { AppSeqAllocator } from './sequence.ts';
import { getSystemLog } from './system-streams.ts';
import { hideTypedPasswords } from './typed-passwords.ts';

/**
 * The entry point to an app's logs. Never throws; an empty app id writes nothing. Of the main chat and
 * the shell only the errors are written, to a system log.
 */
export interface LogFacade {
  lifecycle(appId: string, event: LifecycleEvent, source?: 'main' | 'renderer'): void;
  feedback(appId: string, event: FeedbackEvent, source?: 'main' | 'renderer' | 'agent'): void;
  /** Folded with identical errors for up to a minute before it is written. */
  runtimeError(appId: string, sample: ErrorSample): void;
  /** After every finished scan: an empty list is the record that the app passed. */
  violations(appId: string, contentHash: string, violations: ViolationEntry[]): void;
  /** Writes the folded errors now. */
  flushErrors(): void;
  getRepairQueue(): RepairQueue;
  /** Up to two seconds old and not checked against the revision log. */
  getAppRevSnapshot(appId: string): number;
  /** Returns a function that removes the observer. */
  registerErrorObserver(observer: RuntimeErrorObserver): () => void;
}

const revCacheMs = 2_000;

/** Use `getLogFacade` for the process-wide instance. */
export function createLogFacade(
  allocator: AppSeqAllocator,
  health?: Pick<AppHealthMonitor, 'scheduleRecompute'>,
): LogFacade {
  const observers: RuntimeErrorObserver[] = [];
  if (health) observers.push((fold) => health.scheduleRecompute(fold.app_id));
  const runtimeErrors = createRuntimeErrorsPipeline(
    (fold) => appendAppErrors(allocator, fold),
    observers,
  );
  const shellErrors = createRuntimeErrorsPipeline(({ app_id, kind, count, first_seen, sample }) =>
    getSystemLog('shell-errors').appendJson({ ts: first_seen, app_id, kind, count, sample }),
  );
  const repairQueue = new RepairQueue();
  const revs = new Map<string, { rev: number; readAt: number }>();

  function revOf(id: string): number {
    const known = revs.get(id);
    // Not the time of day: after the clock was set back, an old revision would stay.
    const now = performance.now();
    if (known && now - known.readAt < revCacheMs) return known.rev;
    const rev = readAppRevFast(id);
    revs.set(id, { rev, readAt: now });
    return rev;
  }

  function write(
    log: LogFile,
    appId: string,
    source: LogSource,
    { event_type, ...payload }: { event_type: string },
  ): void {
    const id = loggedAppId(appId);
    if (!id) return;
    const event = {
      app_id: id,
      app_rev: revOf(id),
      source,
      event_type,
      payload: hideTypedPasswords(id, payload),
    };
    appendAppEvent(allocator, log, event);
  }

  return {
    lifecycle: (appId, event, source = 'main') => write('lifecycle', appId, source, event),
    feedback: (appId, event, source = 'renderer') => write('feedback', appId, source, event),
    violations(appId, contentHash, violations) {
      const event = { event_type: 'scan_complete', contentHash, violations };
      write('violations', appId, 'renderer', event);
    },
    runtimeError(appId, sample) {
      if (isShellId(appId)) return shellErrors.record(appId, 0, sample);
      const id = loggedAppId(appId);
      if (!id) return;
      const isTrial = isTrialCopyId(appId);
      const marked: ErrorSample = {
        ...sample,
        ...(isTrial && { isTrial }),
        ...(!isTrial && getActiveAppMode(id) === 'main' && { isOfMain: true }),
      };
      runtimeErrors.record(id, revOf(id), hideTypedPasswords(id, marked));
    },
    flushErrors() {
      runtimeErrors.flushAll();
      shellErrors.flushAll();
    },
    getRepairQueue: () => repairQueue,
    getAppRevSnapshot(appId) {
      const id = loggedAppId(appId);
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

/** Empty for the chat and the shell: they are no apps, and a log would create an app container. */
function loggedAppId(appId: string): string {
  const originalId = originalIdOf(appId);
  // What a trial copy does after its end would count against the app's next version.
  const isEndedCopy = isTrialCopyId(originalId);
  return isShellId(appId) || isEndedCopy ? '' : sanitizeAppId(originalId);
}

const isShellId = (appId: string) => appId === MAIN_CHAT_APP_ID || appId === SHELL_APP_ID;
