import type { Page, Remove } from '@kivostrell/desktop-runtime/interface';
import { dialogsOf } from './dialog-watcher.ts';
import { DEFAULT_LEASE_TTL_MS, getInputLeaseRegistry } from './input-lease.ts';
import { poll } from './page-driver.ts';

/** Shuts the user's pointer and keys out of the page while the agent changes it. */
export async function withWriteInputLock<T>(
  page: Page,
  owner: string,
  work: () => Promise<T>,
): Promise<T> {
  const leases = getInputLeaseRegistry();
  let unlock: Remove | undefined;
  const acquire = () =>
    leases.acquire(page.session.partition, owner, { onExpire: () => unlock?.() });
  const lease = await poll(acquire, Boolean, DEFAULT_LEASE_TTL_MS);
  if (!lease) throw new Error('TIMEOUT: another tool is driving the input of the browser');
  try {
    unlock = page.lockInput();
    // Work that has opened a dialog stands still until the dialog is answered.
    return await dialogsOf(page).race(work);
  } finally {
    unlock?.();
    leases.release(lease);
  }
}
