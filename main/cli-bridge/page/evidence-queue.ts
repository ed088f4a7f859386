// Several clients may work on one page at once. Their scripts, input and captures take turns.
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import { messageOf } from '../../../contracts/message-of.ts';

const MAX_LOAD_WAIT_MS = 3_000;
const LOAD_POLL_MS = 20;

const lastJobs = new WeakMap<Page, Promise<unknown>>();

/** The timeout counts from the job's start. A job that reaches it gives up its turn. */
export function enqueueRuntimeEvidence<T>(
  page: Page,
  label: string,
  timeoutMs: number,
  job: () => Promise<T>,
): Promise<T> {
  const result = (lastJobs.get(page) ?? Promise.resolve()).then(async () => {
    await whenLoaded(page);
    if (page.isDestroyed) throw new Error(`${label} failed: the page is destroyed`);
    return withTimeout(job(), timeoutMs, `${label} timed out after ${timeoutMs}ms`);
  });
  const ignore = () => {};
  lastJobs.set(page, result.then(ignore, ignore));
  return result;
}

export function runtimeEval<T>(
  page: Page,
  script: string,
  label: string,
  timeoutMs: number,
): Promise<T> {
  const run = () =>
    enqueueRuntimeEvidence(page, label, timeoutMs, () => page.run<T>(script, { asUser: true }));
  // A new app moves to the App Window right after its install, which replaces its document.
  return run().catch((error) => {
    if (page.isDestroyed || !messageOf(error).endsWith('the page is gone')) throw error;
    return run();
  });
}

/** A page in the middle of a reload would be reported as blank. */
export async function whenLoaded(page: Page): Promise<void> {
  const deadline = performance.now() + MAX_LOAD_WAIT_MS;
  while (page.isLoading && !page.isDestroyed && performance.now() < deadline)
    await sleep(LOAD_POLL_MS);
}
