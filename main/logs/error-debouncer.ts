import type { ErrorSample } from '../../contracts/log-events.ts';

/** All occurrences of one error within one window. */
export interface FoldedError {
  signature: string;
  kind: ErrorSample['kind'];
  count: number;
  first_seen: string;
  last_seen: string;
  /** The first occurrence. */
  sample: ErrorSample;
  app_id: string;
  /** The revision of the last occurrence. */
  app_rev: number;
}

type FlushHandler = (fold: FoldedError) => void;

const defaultWindowMs = 60_000;

/** Keeps a page that fails in a loop from flooding the logs: one fold per error and window. */
export class ErrorDebouncer {
  private readonly folds = new Map<string, { fold: FoldedError; timer: NodeJS.Timeout }>();
  private readonly onFlush: FlushHandler;
  private readonly windowMs: number;

  constructor(onFlush: FlushHandler, windowMs = defaultWindowMs) {
    this.onFlush = onFlush;
    this.windowMs = windowMs;
  }

  record(appId: string, appRev: number, signature: string, sample: ErrorSample): void {
    const { isTrial, isOfMain } = sample;
    const key = `${appId}::${signature}${isTrial ? '::trial' : ''}${isOfMain ? '::main' : ''}`;
    const now = new Date().toISOString();
    const open = this.folds.get(key)?.fold;
    if (open) {
      open.count++;
      open.last_seen = now;
      open.app_rev = appRev;
      return;
    }
    const fold: FoldedError = {
      signature,
      kind: sample.kind,
      count: 1,
      first_seen: now,
      last_seen: now,
      sample,
      app_id: appId,
      app_rev: appRev,
    };
    const timer = setTimeout(() => this.flush(key), this.windowMs);
    timer.unref();
    this.folds.set(key, { fold, timer });
  }

  flush(key: string): void {
    const open = this.folds.get(key);
    if (!open) return;
    clearTimeout(open.timer);
    // Delete it first: an occurrence caused by the handler must start a new fold.
    this.folds.delete(key);
    try {
      this.onFlush(open.fold);
    } catch (error) {
      console.warn('[error-debouncer] flush handler threw:', error);
    }
  }

  flushAll(): void {
    for (const key of [...this.folds.keys()]) this.flush(key);
  }

  size(): number {
    return this.folds.size;
  }
}
