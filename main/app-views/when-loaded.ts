import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from '@kivostrell/desktop-runtime/interface';

const MAX_LOAD_WAIT_MS = 3_000;
const LOAD_POLL_MS = 20;

/** A page in the middle of a reload would be reported as blank. */
export async function whenLoaded(page: Page): Promise<void> {
  const deadline = performance.now() + MAX_LOAD_WAIT_MS;
  while (page.isLoading && !page.isDestroyed && performance.now() < deadline)
    await sleep(LOAD_POLL_MS);
}
