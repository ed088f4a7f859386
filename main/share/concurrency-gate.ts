// Caps how many visitors the desktop serves at once. There is no queue: the rest are refused.

export const CONCURRENCY_RETRY_AFTER_SECONDS = 5;
export const CONCURRENCY_503_BODY =
  '当前应用的并发访问已达上限，请稍后再试。\nThe shared app has hit its concurrency cap. Please try again shortly.';

/** The whole response, for a stream that has not reached the HTTP server. */
export const CONCURRENCY_503_RESPONSE = [
  'HTTP/1.1 503 Service Unavailable',
  `Retry-After: ${CONCURRENCY_RETRY_AFTER_SECONDS}`,
  'Content-Type: text/plain; charset=utf-8',
  'Connection: close',
  `Content-Length: ${Buffer.byteLength(CONCURRENCY_503_BODY)}`,
  '',
  CONCURRENCY_503_BODY,
].join('\r\n');

interface ConcurrencyLimits {
  hostLimit?: number;
  perAppLimit?: number;
}

interface Permit {
  /** Only the first call counts. */
  release(): void;
}

export type ConcurrencyGate = ReturnType<typeof createConcurrencyGate>;

export function createConcurrencyGate({
  hostLimit = 500,
  perAppLimit = 500,
}: ConcurrencyLimits = {}) {
  const limits = new Map<string, number>();
  const counts = new Map<string, number>();
  let hostCount = 0;
  const appActive = (appId: string) => counts.get(appId) ?? 0;
  const count = (appId: string, change: number) => {
    hostCount += change;
    counts.set(appId, appActive(appId) + change);
    if (appActive(appId) === 0) counts.delete(appId);
  };
  return {
    /** Anything but a positive number restores the default. Permits already held are kept. */
    setAppLimit(appId: string, limit: unknown): void {
      if (typeof limit === 'number' && limit > 0) limits.set(appId, limit);
      else limits.delete(appId);
    },
    tryAcquire(appId: string): Permit | undefined {
      const appLimit = limits.get(appId) ?? perAppLimit;
      if (hostCount >= hostLimit || appActive(appId) >= appLimit) return undefined;
      count(appId, 1);
      let isHeld = true;
      return {
        release() {
          if (isHeld) count(appId, -1);
          isHeld = false;
        },
      };
    },
  };
}
