import type { ErrorSample } from '../../contracts/log-events.ts';
import { appendAppEvent } from './app-logs.ts';
import { ErrorDebouncer, type FoldedError } from './error-debouncer.ts';
import { buildSignature, cleanStack } from './error-signature.ts';
import type { AppSeqAllocator } from './sequence.ts';

export type RuntimeErrorObserver = (fold: FoldedError) => void;

interface RuntimeErrorsPipeline {
  record(appId: string, appRev: number, sample: ErrorSample): void;
  flushAll(): void;
}

/**
 * Folds runtime errors, passes each fold to `write` and notifies the observers, even while the logs
 * are off. Health and automatic repairs observe, so they hear nothing of trial copies. The caller owns
 * the observer list and may modify it later.
 */
export function createRuntimeErrorsPipeline(
  write: (fold: FoldedError) => void,
  observers: readonly RuntimeErrorObserver[] = [],
): RuntimeErrorsPipeline {
  const debouncer = new ErrorDebouncer((fold) => {
    write(fold);
    if (fold.sample.isTrial) return;
    for (const observer of [...observers]) {
      try {
        observer(fold);
      } catch (error) {
        console.warn('[runtime-errors-log] observer threw:', (error as Error).message);
      }
    }
  });
  return {
    flushAll: () => debouncer.flushAll(),
    record(appId, appRev, raw) {
      const sample = raw.stack ? { ...raw, stack: cleanStack(raw.stack) } : raw;
      debouncer.record(appId, appRev, buildSignature(sample, appRev), sample);
    },
  };
}

export function appendAppErrors(allocator: AppSeqAllocator, fold: FoldedError): void {
  const { app_id, app_rev, kind, signature, count, first_seen, last_seen, sample } = fold;
  appendAppEvent(allocator, 'runtime-errors', {
    app_id,
    app_rev,
    source: 'renderer',
    event_type: kind,
    payload: { signature, count, first_seen, last_seen, sample },
  });
}
