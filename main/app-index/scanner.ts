// Lists the installed apps. The containers on disk are the authority, so nothing is cached.
import { setImmediate } from 'node:timers/promises';
import type { ScannedAppEntry } from '../../contracts/ipc/apps-index.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { listAppIds } from '../app-home/app-paths.ts';
import { isArchivedApp, markArchivedApp, unmarkArchivedApp } from './archive-marker.ts';
import { findDuplicates } from './duplicates.ts';
import { appIndexPorts } from './ports.ts';
import { scanOneApp } from './scan-app.ts';

/** Synchronous reads of small files are several times faster, so the scan yields by the clock. */
const timeSliceMs = 8;

export async function scanAppsIndex(): Promise<ScannedAppEntry[]> {
  const apps: ScannedAppEntry[] = [];
  let yieldAt = performance.now() + timeSliceMs;
  for (const appId of (await listAppIds()).sort(new Intl.Collator('en').compare)) {
    try {
      const app = shouldSkipArchivedApp(appId) ? undefined : scanOneApp(appId);
      if (app) apps.push(app);
    } catch (error) {
      console.warn(`[apps-index] skipping ${appId}: ${messageOf(error)}`);
    }
    if (performance.now() < yieldAt) continue;
    await setImmediate();
    yieldAt = performance.now() + timeSliceMs;
  }
  return dedupeScannedApps(apps);
}

function shouldSkipArchivedApp(appId: string): boolean {
  if (!isArchivedApp(appId)) return false;
  if (!isMarketplaceInstall(appId)) return true;
  unmarkArchivedApp(appId);
  return false;
}

function dedupeScannedApps(apps: ScannedAppEntry[]): ScannedAppEntry[] {
  const duplicates = findDuplicates(apps, isMarketplaceInstall);
  for (const [appId, { canonicalAppId, key }] of duplicates) {
    try {
      markArchivedApp(appId, canonicalAppId, key);
    } catch (error) {
      console.warn(`[apps-index] cannot mark ${appId} as a duplicate: ${messageOf(error)}`);
    }
  }
  return apps.filter(({ appId }) => !duplicates.has(appId));
}

/** A marketplace release may still declare the identity of the app that it was made from. */
function isMarketplaceInstall(appId: string): boolean {
  return appIndexPorts.readAppUpdateState(appId)?.update_source.type === 'marketplace';
}
