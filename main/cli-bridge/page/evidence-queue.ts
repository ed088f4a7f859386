// Several clients may work on one page at once. Their scripts, input and captures take turns.
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import { messageOf } from '../../../contracts/message-of.ts';
import { whenLoaded } from '../../app-views/when-loaded.ts';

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
