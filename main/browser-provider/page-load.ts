// Waits for the document that a navigation or a click brings, so that the next tool sees it.
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { redactBrowserUrlForOutput } from '../browser-host/redact-url.ts';
import { describeFailure } from '../browser-host/web-page.ts';
import { poll } from './page-driver.ts';

export const LOAD_TIMEOUT_MS = 15_000;
const START_TIMEOUT_MS = 3000;
const CHECK_INTERVAL_MS = 10;

interface LoadProgress {
  hasStarted: boolean;
  hasCommitted: boolean;
  /** Also within the document. Stays set if the new document starts a load that brings no page. */
  hasNavigated: boolean;
  isDomReady: boolean;
  /** For example `-102 ERR_CONNECTION_REFUSED https://…`. */
  failure?: string;
}

/** Pages that wait for the user to decide whether they may leave for another site. */
export const pagesOnHold = new WeakSet<Page>();

/** Runs `work` with a record of the top frame's latest load. */
export async function followLoad<T>(page: Page, work: (load: LoadProgress) => Promise<T>) {
  const fresh = { hasCommitted: false, isDomReady: false, failure: undefined };
  const load: LoadProgress = { hasStarted: false, hasNavigated: false, ...fresh };
  const listeners = [
    page.on('load-started', () => Object.assign(load, fresh, { hasStarted: true })),
    page.on('navigated', ({ isSamePage }) => {
      load.hasCommitted ||= !isSamePage;
      load.hasNavigated = true;
    }),
    page.on('dom-ready', () => {
      load.isDomReady = load.hasCommitted;
    }),
    page.on('load-failed', (failure) => {
      const facts = describeFailure(failure);
      const url = redactBrowserUrlForOutput(failure.url);
      if (facts) load.failure = `${facts.errorCode} ${facts.errorDesc} ${url}`;
    }),
  ];
  try {
    return await work(load);
  } finally {
    for (const stopListening of listeners) stopListening();
  }
}

/** Resolves to false on a timeout. `isEnough` ends the wait before the load has. */
export async function waitForLoad(
  page: Page,
  isEnough: () => boolean,
  timeoutMs = LOAD_TIMEOUT_MS,
): Promise<boolean> {
  const isOver = () => isEnough() || page.isDestroyed || !page.isLoading;
  const hasEnded = await poll(isOver, Boolean, timeoutMs, CHECK_INTERVAL_MS);
  return hasEnded || !pagesOnHold.has(page) ? hasEnded : waitForLoad(page, isEnough, timeoutMs);
}

/** For a load that has been asked for. The browser's first event takes a moment. */
export const waitForStart = (load: LoadProgress) =>
  poll(() => load.hasStarted, Boolean, START_TIMEOUT_MS, CHECK_INTERVAL_MS);

export function assertLoaded(page: Page, { failure }: LoadProgress): void {
  if (page.isDestroyed) throw new Error('NAVIGATION_FAILED: the web view was destroyed');
  if (failure) throw new Error(`NAVIGATION_FAILED: ${failure}`);
}
