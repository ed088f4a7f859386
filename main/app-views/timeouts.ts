import { withTimeout as rejectAfter } from '@kivostrell/desktop-runtime/timeout';

/** How long a page may take to load, or stay silent before it counts as hung. */
export const PAGE_TIMEOUT_MS = Number(process.env.KIVOSTRELL_APP_TIMEOUT_MS) || 30_000;

/** For one script or capture. */
export const PROBE_TIMEOUT_MS = 3_000;

export function withTimeout<T>(pending: Promise<T>, timeoutMs: number, label: string): Promise<T> {
  return rejectAfter(pending, timeoutMs, `${label} timed out after ${timeoutMs}ms`);
}
