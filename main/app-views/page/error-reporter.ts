// Sends the uncaught errors of an app's page to its log, where `kivoapp logs` and its health see them.
import { bridgeSource, callSource } from '@kivostrell/desktop-runtime';
import type { Bridge, BridgeWorld } from '@kivostrell/desktop-runtime/interface';
import type { ErrorSample } from '../../../contracts/log-events.ts';

const EVENT_NAME = 'kivo:page-error';

export const errorReporterBridge: Bridge = {
  pageSource: callSource(announceErrors, EVENT_NAME),
  source: bridgeSource(forwardErrors, EVENT_NAME),
};

/** Runs in the page's own world: no other world receives its error events. */
function announceErrors(eventName: string): void {
  const announce = (sample: ErrorSample) =>
    dispatchEvent(new CustomEvent(eventName, { detail: JSON.stringify(sample) }));
  const cut = (value: unknown, length: number) => String(value ?? '').slice(0, length);
  addEventListener('error', ({ message, error, filename, lineno: line, colno: col }) => {
    // The browser's own notices come without one, such as "ResizeObserver loop completed …".
    if (!error) return;
    const place = { url: cut(filename, 300), line, col, stack: cut(error.stack, 2_000) };
    announce({ kind: 'js_error', message: cut(message, 500), ...place });
  });
  addEventListener('unhandledrejection', ({ reason }) => {
    const message = cut(reason?.message ?? reason, 500);
    announce({ kind: 'promise_rejection', message, stack: cut(reason?.stack, 2_000) });
  });
}

/** Runs in the bridge world, where the page cannot lift the limits. */
function forwardErrors(bridge: BridgeWorld, eventName: string): void {
  const maxPerMinute = 100;
  const maxLength = 20_000;
  let minute = 0;
  let count = 0;
  addEventListener(eventName, (event) => {
    const now = Math.floor(Date.now() / 60_000);
    count = now === minute ? count + 1 : 1;
    minute = now;
    const { detail } = event as CustomEvent;
    if (count > maxPerMinute || typeof detail !== 'string' || detail.length > maxLength) return;
    bridge.send('log:page-error', JSON.parse(detail));
  });
}
