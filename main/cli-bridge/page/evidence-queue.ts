// Several clients may work on one page at once. Their scripts, input and captures take turns.
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';

const lastJobs = new WeakMap<Page, Promise<unknown>>();

/** The timeout counts from the job's start. A job that reaches it gives up its turn. */
export function enqueueRuntimeEvidence<T>(
  page: Page,
  label: string,
  timeoutMs: number,
  job: () => Promise<T>,
): Promise<T> {
  const result = (lastJobs.get(page) ?? Promise.resolve()).then(() => {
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
  return enqueueRuntimeEvidence(page, label, timeoutMs, () =>
    page.run<T>(script, { asUser: true }),
  );
}
