import type { RunOptions } from '@kivostrell/desktop-runtime/interface';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import type { AppViewEntry } from '../app-views/view-entry.ts';
import { acquireDebugger } from '../page-debugger/attachment.ts';

const DEFAULT_TIMEOUT_MS = 5_000;
const PING_TIMEOUT_MS = 1_000;

/** Every evaluation has a time limit, because a page in an endless loop never answers. */
export function evaluate<T>(
  { page }: AppViewEntry,
  script: string,
  timeoutMs = DEFAULT_TIMEOUT_MS,
  options?: RunOptions,
): Promise<T> {
  return withTimeout(page.run<T>(script, options), timeoutMs, `timeout after ${timeoutMs}ms`);
}

/** A debugger can only interrupt a page that it was attached to before the page hung. */
export async function withInterruptiblePage<T>(
  { page }: AppViewEntry,
  work: () => Promise<T>,
): Promise<T> {
  const attached = acquireDebugger(page);
  await withTimeout(attached, DEFAULT_TIMEOUT_MS, 'attach timed out').catch(() => {});
  try {
    return await work();
  } finally {
    attached.then(
      (release) => release(),
      () => {},
    );
  }
}

/** Ends an endless loop that a probe has set off, so that the page can be used again. */
export async function interruptIfHung(entry: AppViewEntry): Promise<void> {
  const terminate = () =>
    withTimeout(
      entry.page.debugger.send('Runtime.terminateExecution'),
      PING_TIMEOUT_MS,
      'no answer',
    );
  await evaluate(entry, '0', PING_TIMEOUT_MS)
    .catch(terminate)
    .catch(() => {});
}
