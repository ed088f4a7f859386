// Records a page's errors and console output for the debug API. It runs before the page's own
// scripts, because most broken apps fail while they load.
import type { Bridge } from '@kivostrell/desktop-runtime/interface';
import type {
  ConsoleEntry,
  DebugHooks,
  PageError,
  TimelineEntry,
} from '../../../contracts/debug/page-records.ts';

export function buildDebugHooks(): Bridge {
  return { source: '', pageSource: `(${installHooks})(${toSafeText})` };
}

function installHooks(toText: typeof toSafeText): void {
  // Blank pages and the host's error page are not the app's.
  if (location.protocol !== 'https:' || '__kivostrell_debug_installed' in window) return;
  const errors: PageError[] = [];
  const messages: ConsoleEntry[] = [];
  const timeline: TimelineEntry[] = [];
  let seq = 0;
  let lcp: number | null = null;

  const append = <T>(ring: T[], entry: T) => {
    if (ring.push(entry) > 500) ring.shift();
  };
  const recordError = (fields: Omit<PageError, 'ts'>) => {
    const entry = { ts: Date.now(), ...fields };
    append(errors, entry);
    append(timeline, { seq: ++seq, stream: 'main', kind: 'error', ...entry });
  };

  // In the capture phase, to also see scripts that failed to load: their event doesn't bubble.
  addEventListener(
    'error',
    (event) => {
      if (event.target instanceof HTMLScriptElement) {
        const { src } = event.target;
        recordError({
          type: 'error',
          msg: `Failed to load script ${src}`,
          src,
          line: null,
          col: null,
          stack: null,
        });
      }
      if (event.target !== window) return;
      const { message, error, filename, lineno, colno } = event;
      recordError({
        type: 'error',
        msg: String(message || error?.message || 'Unknown error').slice(0, 2000),
        src: filename || null,
        line: lineno || null,
        col: colno || null,
        stack: typeof error?.stack === 'string' ? error.stack.split('\n', 20).join('\n') : null,
      });
    },
    true,
  );
  addEventListener('unhandledrejection', ({ reason }) =>
    recordError({ type: 'unhandledrejection', msg: toText(reason) }),
  );

  for (const level of ['log', 'info', 'warn', 'error', 'debug'] as const) {
    const print = console[level];
    console[level] = (...values: unknown[]) => {
      const [ts, args] = [Date.now(), values.map(toText)];
      append(messages, { ts, level, args });
      append(timeline, {
        seq: ++seq,
        stream: 'main',
        kind: 'console',
        ts,
        level,
        msg: args.join(' '),
      });
      print.apply(console, values);
    };
  }

  new PerformanceObserver((batch) => {
    lcp = batch.getEntries().at(-1)?.startTime ?? lcp;
  }).observe({ type: 'largest-contentful-paint', buffered: true });

  const getters: DebugHooks = {
    __kivostrell_errors: () => structuredClone(errors),
    __kivostrell_console_log: () => structuredClone(messages),
    __kivostrell_timeline: () => structuredClone(timeline),
    __kivostrell_lcp: () => lcp,
    __kivostrell_health: () => ({
      status: document.readyState === 'complete' ? 'healthy' : 'loading',
      readyState: document.readyState,
      hasError: errors.length > 0,
      errorCount: errors.length,
      logCount: messages.length,
      ts: Date.now(),
    }),
  };
  for (const [name, value] of Object.entries({ ...getters, __kivostrell_debug_installed: true })) {
    Object.defineProperty(window, name, { value });
  }
}

function toSafeText(value: unknown): string {
  const sensitiveKey =
    /(?:^|[_-])(?:password|pwd|passwd|secret|token|auth|authorization|cookie|api[_-]?key|session|bearer|credential|pin)(?:[_-]|$)/i;
  const cut = (text: string) => (text.length > 500 ? `${text.slice(0, 500)}…` : text);
  try {
    if (typeof value === 'string') return cut(value);
    if (typeof value === 'number') return String(value);
    if (value instanceof Error)
      return `${value.message}\n${(value.stack ?? '').split('\n', 5).join('\n')}`;
    const json = JSON.stringify(value, (key, member) =>
      sensitiveKey.test(key) ? '[redacted]' : member,
    );
    return json === undefined ? String(value) : cut(json);
  } catch {
    return '[unserialisable]';
  }
}
