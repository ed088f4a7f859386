import { availableParallelism, loadavg } from 'node:os';

const MAX_EXTENSIONS = 3;
/** Windows has no load average: it always answers 0. */
const isOverloaded = () => (loadavg()[0] ?? 0) > 1.5 * availableParallelism();

/**
 * Waits up to four times as long while the computer is overloaded: a page that it starves looks like
 * one that is stuck in a loop. Returns how to cancel it.
 */
export function setLoadAwareTimeout(onTimeout: () => void, timeoutMs: number): () => void {
  let timer: NodeJS.Timeout;
  const wait = (extensions: number) => {
    timer = setTimeout(() => {
      if (extensions > 0 && isOverloaded()) wait(extensions - 1);
      else onTimeout();
    }, timeoutMs).unref();
  };
  wait(MAX_EXTENSIONS);
  return () => clearTimeout(timer);
}

export function loadAwareSignal(timeoutMs: number): AbortSignal {
  const controller = new AbortController();
  setLoadAwareTimeout(() => controller.abort(), timeoutMs);
  return controller.signal;
}
