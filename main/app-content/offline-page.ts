// An agent that has read texts by others may run their scripts in an app, where they could send away what
// the user keeps there. So a script that does more than read takes the page off the network. Once the page
// needs a server, it loads again: that ends the scripts, and the user isn't asked.
import type { Page, RunOptions } from '@kivostrell/desktop-runtime/interface';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import { declaredCapabilities } from '../../contracts/capabilities/legacy-permissions.ts';
import { networkCapabilities } from '../../contracts/capabilities/registry.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { holdNetwork } from '../app-access/allowed-capabilities.ts';
import { appAccessPorts } from '../app-access/ports.ts';
import { askOnceAttended, isUnattended } from '../app-access/unattended.ts';
import { findTrialCopy } from '../app-home/trial-copies.ts';
import { offlinePolicy } from './network-policy.ts';
import { readServedManifest, resolveServedFolder } from './served-folder.ts';

const TIMEOUT_MS = 5_000;

/** `run` runs the script with these options. It fails if the page loads again meanwhile. */
export async function runOffline<T>(
  appId: string,
  page: Pick<Page, 'confine' | 'run'>,
  run: (options: RunOptions) => Promise<T>,
): Promise<T> {
  try {
    return await run({ onlyReads: true });
  } catch (error) {
    if (!/Possible side-effect|await is only valid/.test(messageOf(error))) throw error;
  }
  await withTimeout(takeOffline(appId, page), TIMEOUT_MS, 'The page does not answer');
  return run({ isConfined: true });
}

/**
 * The script can also save an address with the user's data, for the app to open later. So an app that has
 * not used the internet before asks first.
 */
async function takeOffline(appId: string, page: Pick<Page, 'confine' | 'run'>): Promise<void> {
  if (!findTrialCopy(appId) && !(await usesInternet(appId, page))) holdNetwork(appId);
  await page.confine(offlinePolicy, () => bringOnline(appId));
}

async function usesInternet(appId: string, page: Pick<Page, 'run'>): Promise<boolean> {
  const declared = declaredCapabilities(readServedManifest(resolveServedFolder(appId))) ?? [];
  if (declared.some((name) => networkCapabilities.includes(name))) return true;
  return page.run<boolean>(`performance.getEntriesByType('resource').some(({ name }) => {
    const { protocol, hostname } = new URL(name);
    return protocol === 'https:' && !/\\.(localhost|invalid)$/.test(hostname);
  })`);
}

/** An app often connects to several places at once. */
const reloading = new Set<string>();

/** Call it when an offline page has tried to connect. A copy under test stays offline. */
export function bringOnline(appId: string): void {
  if (findTrialCopy(appId)) return;
  const reload = async () => {
    if (reloading.has(appId)) return;
    reloading.add(appId);
    await appAccessPorts.reloadPages(appId);
    reloading.delete(appId);
  };
  if (isUnattended(appId)) askOnceAttended(appId, reload);
  else void reload();
}
