// Tells a hidden page that the user has only left open from one that is at work: a timer that runs, a
// game that has been interrupted, a connection that waits for news.
import { callSource } from '@kivostrell/desktop-runtime';
import type { Bridge, Page } from '@kivostrell/desktop-runtime/interface';
import { PROBE_TIMEOUT_MS, withTimeout } from '../timeouts.ts';

const READING = '__kivoIsAtWork';

export const pageWorkBridge: Bridge = { source: '', pageSource: callSource(watchWork, READING) };

interface PageWork {
  isAtWork: boolean;
  /** Requests without an answer. */
  requests: number;
  /** Those that fire once. */
  timers: number;
  /** Since the page's code last threw an error that nothing caught. */
  msSinceError?: number;
}

/** Undefined for a page that doesn't answer. */
export const readPageWork = (page: Page): Promise<PageWork | undefined> =>
  withTimeout(page.run<PageWork>(`${READING}()`), PROBE_TIMEOUT_MS, 'work').catch(() => undefined);

export const isPageAtWork = async (page: Page): Promise<boolean> =>
  (await readPageWork(page))?.isAtWork ?? false;

/** Runs in the page, ahead of its own scripts. */
function watchWork(reading: string): void {
  /** When each pending timer fires. */
  const timers = new Map<number, number>();
  const frames = new Set<number>();
  const connections = new Set<WebSocket | EventSource>();
  let requests = 0;
  let lastErrorAt: number | undefined;
  const { setTimeout, setInterval, clearTimeout, requestAnimationFrame, cancelAnimationFrame } =
    window;
  const { send } = XMLHttpRequest.prototype;
  const request = window.fetch;
  const dropFired = () => {
    for (const [id, due] of timers) if (due < performance.now()) timers.delete(id);
  };
  const clear = (id?: number) => {
    timers.delete(Number(id));
    clearTimeout(id);
  };
  const countRequest = () => {
    requests++;
    return () => void requests--;
  };

  Object.assign(window, {
    setTimeout(task: TimerHandler, delayMs?: number, ...args: unknown[]) {
      const id = setTimeout(task, delayMs, ...args);
      if (timers.size > 1000) dropFired();
      timers.set(id, performance.now() + (Number(delayMs) || 0));
      return id;
    },
    setInterval(task: TimerHandler, delayMs?: number, ...args: unknown[]) {
      const id = setInterval(task, delayMs, ...args);
      timers.set(id, Number.POSITIVE_INFINITY);
      return id;
    },
    clearTimeout: clear,
    clearInterval: clear,
    requestAnimationFrame(task: FrameRequestCallback) {
      const id = requestAnimationFrame((time) => {
        frames.delete(id);
        task(time);
      });
      frames.add(id);
      return id;
    },
    cancelAnimationFrame(id: number) {
      frames.delete(id);
      cancelAnimationFrame(id);
    },
    fetch(...args: Parameters<typeof fetch>) {
      const reply = request(...args);
      const end = countRequest();
      reply.then(end, end);
      return reply;
    },
  });
  XMLHttpRequest.prototype.send = function (...args) {
    this.addEventListener('loadend', countRequest(), { once: true });
    return send.apply(this, args);
  };
  for (const name of ['WebSocket', 'EventSource'] as const) {
    Reflect.set(
      window,
      name,
      new Proxy(window[name] as typeof WebSocket, {
        construct(target, args, self) {
          const connection = Reflect.construct(target, args, self);
          for (const one of connections) if (one.readyState > 1) connections.delete(one);
          connections.add(connection);
          return connection;
        },
      }),
    );
  }

  const noteError = () => {
    lastErrorAt = performance.now();
  };
  // The browser's own warnings come without an error.
  addEventListener('error', ({ error }) => error && noteError());
  addEventListener('unhandledrejection', noteError);

  Reflect.defineProperty(window, reading, {
    value(): PageWork {
      dropFired();
      const isConnected = [...connections].some(({ readyState }) => readyState < 2);
      return {
        isAtWork: timers.size + frames.size + requests > 0 || isConnected,
        requests,
        timers: [...timers.values()].filter(Number.isFinite).length,
        ...(lastErrorAt !== undefined && { msSinceError: performance.now() - lastErrorAt }),
      };
    },
  });
}
