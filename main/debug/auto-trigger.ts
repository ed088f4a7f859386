// Wakes the agent when an app keeps failing. The shell starts the run and reports how it ended.
import type { DebugTriggerPayload } from '../../contracts/ipc/debug.ts';
import { trackEvent } from '../logs/analytics.ts';
import type { FoldedError } from '../logs/error-debouncer.ts';
import type { RepairOutcome, RepairQueue } from '../logs/repair-queue.ts';

const MIN_COUNT_FOR_TRIGGER = 3;
/** Errors that break an app for good: one occurrence is enough. */
const FATAL_ERROR =
  /SyntaxError|ReferenceError|is not defined|Cannot access .{0,200} before initialization/i;
const HARD_WATCHDOG_MS = 300_000;
const MAX_STACK_CHARS = 500;

export class DebugTrigger {
  readonly #queue: RepairQueue;
  readonly #sendToShell: (payload: DebugTriggerPayload) => boolean;
  readonly #slots = new Map<string, { appId: string; watchdog: NodeJS.Timeout }>();
  readonly #attempts = new Map<string, number>();
  #attemptsHour = new Date().getHours();

  /** `sendToShell` returns false when there is no shell. */
  constructor(queue: RepairQueue, sendToShell: (payload: DebugTriggerPayload) => boolean) {
    this.#queue = queue;
    this.#sendToShell = sendToShell;
  }

  observe(fold: FoldedError): void {
    const { app_id: appId, signature, count, sample } = fold;
    const isFatal = sample.kind === 'js_error' && FATAL_ERROR.test(sample.message);
    if (!isFatal && count < MIN_COUNT_FOR_TRIGGER) return;
    if (!this.#queue.decide(appId, signature).allow) return;

    this.#takeSlot(appId, signature);
    const attempt = this.#countAttempt(appId);
    if (this.#sendToShell({ appId, attempt, error: describeError(fold) })) {
      trackEvent('debug_trigger', { appId, signature, count, attempt });
    } else {
      this.complete(signature, 'failed');
    }
  }

  complete(signature: string, outcome: RepairOutcome): void {
    const slot = this.#slots.get(signature);
    if (!slot) return;
    clearTimeout(slot.watchdog);
    this.#slots.delete(signature);
    this.#queue.markCompleted(slot.appId, signature, outcome);
  }

  #takeSlot(appId: string, signature: string): void {
    this.#queue.markStarted(appId, signature);
    const watchdog = setTimeout(() => {
      this.complete(signature, 'failed');
      console.warn(
        `[debug-trigger] watchdog released slot for ${appId}::${signature} after ${HARD_WATCHDOG_MS}ms`,
      );
    }, HARD_WATCHDOG_MS).unref();
    this.#slots.set(signature, { appId, watchdog });
  }

  #countAttempt(appId: string): number {
    const hour = new Date().getHours();
    if (hour !== this.#attemptsHour) this.#attempts.clear();
    this.#attemptsHour = hour;
    const attempt = (this.#attempts.get(appId) ?? 0) + 1;
    this.#attempts.set(appId, attempt);
    return attempt;
  }
}

function describeError(fold: FoldedError): DebugTriggerPayload['error'] {
  const { signature, kind, count, first_seen, last_seen } = fold;
  const { message, url, line, stack } = fold.sample;
  return {
    signature,
    message,
    kind,
    count,
    first_seen,
    last_seen,
    ...(url !== undefined && { url }),
    ...(line !== undefined && { line }),
    ...(stack !== undefined && { stack: stack.slice(0, MAX_STACK_CHARS) }),
  };
}
