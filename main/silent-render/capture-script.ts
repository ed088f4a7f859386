// An optional bridge script for hidden pages. Once armed with `silent-render:arm`, it caps the page's
// timers and frames, reports the first paint, and mirrors errors and console output on the
// `silent-render:*` channels. `renderAppSilently` doesn't attach it: apps must see only the bridge
// that they have in their views.
import { randomUUID } from 'node:crypto';
import {
  type Bridge,
  type BridgeWorld,
  bridgeSource,
  callSource,
} from '@kivostrell/desktop-runtime';

const limits = { timers: 200, frames: 600, workMs: 4_500, consoleLength: 2_000 };

/** The two worlds talk through window events, under names that the page cannot guess. */
type EventNames = Record<'arm' | 'report', string>;

export function buildCaptureBridge(): Bridge {
  const names: EventNames = { arm: randomUUID(), report: randomUUID() };
  return {
    source: bridgeSource(relayReports, names),
    pageSource: callSource(capturePage, names, limits),
  };
}

function relayReports(bridge: BridgeWorld, names: EventNames): void {
  bridge.on('silent-render:arm', () => dispatchEvent(new Event(names.arm)));
  addEventListener(names.report, (event) => {
    const [channel, payload] = JSON.parse((event as CustomEvent<string>).detail);
    bridge.send(`silent-render:${channel}`, payload);
  });
}

/** Runs in the page's own world: timers patched anywhere else would not affect the page. */
function capturePage(names: EventNames, max: typeof limits): void {
  // Kept before the page's scripts run, which could otherwise learn the event name through them.
  const dispatch = window.dispatchEvent.bind(window);
  const ReportEvent = CustomEvent;
  const { setTimeout, setInterval, requestAnimationFrame } = window;
  let run: { armedAt: number; timers: number; frames: number; isReady: boolean } | undefined;

  const report = (channel: string, payload: object) => {
    if (run)
      dispatch(new ReportEvent(names.report, { detail: JSON.stringify([channel, payload]) }));
  };
  const elapsedMs = () => Date.now() - (run?.armedAt ?? 0);
  const refuse = (reason: string) => {
    report('timeout', { reason, elapsedMs: elapsedMs() });
    return 0;
  };
  const reportReady = () => {
    if (!run || run.isReady) return;
    run.isReady = true;
    report('ready', { reason: 'dom-paint', elapsedMs: elapsedMs() });
  };
  const awaitPaint = () => requestAnimationFrame(() => requestAnimationFrame(reportReady));

  addEventListener(names.arm, () => {
    run = { armedAt: Date.now(), timers: 0, frames: 0, isReady: false };
    if (document.readyState !== 'loading') awaitPaint();
  });
  addEventListener('DOMContentLoaded', (event) => event.isTrusted && awaitPaint());

  Object.assign(window, {
    setTimeout(...args: Parameters<Window['setTimeout']>) {
      if (run && ++run.timers > max.timers) return refuse('timer-cap');
      return run && elapsedMs() > max.workMs ? refuse('time-budget') : setTimeout(...args);
    },
    setInterval: (...args: Parameters<Window['setInterval']>) =>
      run && ++run.timers > max.timers ? refuse('timer-cap') : setInterval(...args),
    requestAnimationFrame: (callback: FrameRequestCallback) =>
      run && ++run.frames > max.frames ? refuse('frame-cap') : requestAnimationFrame(callback),
  });

  const cut = (value: unknown, length: number) => String(value ?? '').slice(0, length);
  const reportError = (kind: string, fields: object) =>
    report('error', { kind, ...fields, ts: new Date().toISOString() });
  const locate = (file: string, line = 0, col = 0) => ({
    source: cut(file, 300) || undefined,
    line,
    col,
  });
  addEventListener('error', ({ message, error, filename, lineno, colno }) =>
    reportError('js_error', {
      message: cut(message || 'unknown', 500),
      stack: cut(error?.stack, 1_000),
      ...locate(filename, lineno, colno),
    }),
  );
  addEventListener('unhandledrejection', ({ reason }) =>
    reportError('promise_rejection', {
      message: cut(reason?.message || reason || 'unknown', 500),
      stack: cut(reason?.stack, 1_000),
    }),
  );
  document.addEventListener('securitypolicyviolation', (event) =>
    reportError('csp_violation', {
      message: `CSP ${event.violatedDirective} blocked ${cut(event.blockedURI, 200)}`,
      directive: event.violatedDirective,
      blockedURL: event.blockedURI,
      ...locate(event.sourceFile, event.lineNumber, event.columnNumber),
    }),
  );

  const toText = (value: unknown): string => {
    if (typeof value === 'string') return value;
    if (value instanceof Error) return [value.message, value.stack].filter(Boolean).join('\n');
    try {
      return JSON.stringify(value) ?? '';
    } catch {
      return String(value);
    }
  };
  for (const level of ['log', 'info', 'warn', 'error'] as const) {
    const original = console[level];
    console[level] = (...args: unknown[]) => {
      if (run) {
        const whole = args.map(toText).join(' ');
        const isLong = whole.length > max.consoleLength;
        const text = isLong ? `${cut(whole, max.consoleLength)}…[truncated]` : whole;
        report('console', { level, text, ts: new Date().toISOString() });
      }
      original.apply(console, args);
    };
  }
}
