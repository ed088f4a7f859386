// An agent that has read texts by others may run their scripts in an app, where they could send away what
// the user keeps there. So its scripts take the page off the network. Once the page needs a server, it loads
// again: that ends the scripts, and the user isn't asked.
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import { appAccessPorts } from '../app-access/ports.ts';
import { askOnceAttended, isUnattended } from '../app-access/unattended.ts';
import { findTrialCopy } from '../app-home/trial-copies.ts';
import { offlinePolicy } from './network-policy.ts';

const TIMEOUT_MS = 5_000;

/** Then run the script with `isConfined`: the page may load again at any time. */
export async function takeOffline(appId: string, page: Pick<Page, 'confine'>): Promise<void> {
  const confined = page.confine(offlinePolicy, () => bringOnline(appId));
  await withTimeout(confined, TIMEOUT_MS, 'The page does not answer');
}

/** Call it when an offline page has tried to connect. A copy under test stays offline. */
export function bringOnline(appId: string): void {
  if (findTrialCopy(appId)) return;
  const reload = () => void appAccessPorts.reloadPages(appId);
  if (isUnattended(appId)) askOnceAttended(appId, reload);
  else reload();
}
