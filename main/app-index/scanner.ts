// Lists the installed apps. The containers on disk are the authority, so nothing is cached.
import { existsSync } from 'node:fs';
import { setImmediate } from 'node:timers/promises';
import type { ScannedAppEntry } from '../../contracts/ipc/apps-index.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { wasEditedHere } from '../app-branch/release-record.ts';
import { getAppContainerDir, listAppIds } from '../app-home/app-paths.ts';
import { markArchivedApp, readArchiveMarker, unmarkArchivedApp } from './archive-marker.ts';
import { dnaIdOf, findDuplicates } from './duplicates.ts';
import { appIndexPorts } from './ports.ts';
import { scanOneApp } from './scan-app.ts';

/** Synchronous reads of small files are several times faster, so the scan yields by the clock. */
const timeSliceMs = 8;

export async function scanAppsIndex(): Promise<ScannedAppEntry[]> {
  const apps: ScannedAppEntry[] = [];
  let yieldAt = performance.now() + timeSliceMs;
  for (const appId of (await listAppIds()).sort(new Intl.Collator('en').compare)) {
    try {
      const app = (await isHidden(appId)) ? undefined : scanOneApp(appId);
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

/** Brings back an app that the marker was set on by mistake, as older versions did. */
async function isHidden(appId: string): Promise<boolean> {
  const marker = readArchiveMarker(appId);
  if (!marker) return false;
  const dnaIdIn = (id: string) => {
    const app = existsSync(getAppContainerDir(id)) ? scanOneApp(id) : undefined;
    return app && dnaIdOf(app);
  };
  const dnaId = dnaIdIn(appId);
  const isSameApp = !dnaId || dnaId === (marker.canonicalDnaId ?? dnaIdIn(marker.canonicalAppId));
  if (isSameApp && !isMarketplaceInstall(appId) && !(await wasEditedHere(appId))) return true;
  unmarkArchivedApp(appId);
  return false;
}

async function dedupeScannedApps(apps: ScannedAppEntry[]): Promise<ScannedAppEntry[]> {
  const hidden = new Set<string>();
  for (const [appId, { canonical, key }] of findDuplicates(apps, isMarketplaceInstall)) {
    // However alike they are, the user's own work must not disappear.
    if (await wasEditedHere(appId)) continue;
    hidden.add(appId);
    try {
      const marker = { canonicalAppId: canonical.appId, canonicalDnaId: dnaIdOf(canonical) };
      markArchivedApp(appId, marker, key);
    } catch (error) {
      console.warn(`[apps-index] cannot mark ${appId} as a duplicate: ${messageOf(error)}`);
    }
  }
  return apps.filter(({ appId }) => !hidden.has(appId));
}

/** A marketplace release may still declare the identity of the app that it was made from. */
function isMarketplaceInstall(appId: string): boolean {
  return appIndexPorts.readAppUpdateState(appId)?.update_source.type === 'marketplace';
}
