import type { Remove } from './interface.ts';

const CHECKS_PER_TIMEOUT = 10;

interface HangTarget {
  /** Settles when the page's main thread has run a task, or when the page is gone. */
  ping(): Promise<unknown>;
  /** The page is stopped for a good reason, such as an open dialog. */
  isPaused(): boolean;
  report(state: 'unresponsive' | 'responsive'): void;
}

/** The browser never reports a hung view, so we poll. Counting checks ignores system sleep. */
export function watchForHangs(target: HangTarget, timeoutMs: number): Remove {
  let isWaiting = false;
  let missedChecks = 0;
  let isStopped = false;
  const onAnswer = () => {
    if (missedChecks >= CHECKS_PER_TIMEOUT && !isStopped) target.report('responsive');
  };
  const reset = () => {
    isWaiting = false;
    missedChecks = 0;
  };
  const timer = setInterval(() => {
    if (!isWaiting) {
      isWaiting = true;
      target
        .ping()
        .then(onAnswer, () => {})
        .finally(reset);
    } else if (!target.isPaused() && ++missedChecks === CHECKS_PER_TIMEOUT) {
      target.report('unresponsive');
    }
  }, timeoutMs / CHECKS_PER_TIMEOUT).unref();
  return () => {
    isStopped = true;
    clearInterval(timer);
  };
}
