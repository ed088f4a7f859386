import { messageOf } from '../../contracts/message-of.ts';
import { isText } from '../../contracts/records.ts';
import { isSafeId } from '../app-home/app-paths.ts';
import type { Disposer } from '../core/shutdown.ts';
import { handle, handleOrReject } from '../ipc/registry.ts';
import { closeAppIndex, loadAllAppIndex } from './index-database.ts';
import { broadcastRegistryEvent, initShadowRegistryIPC } from './registry-channels.ts';
import { scanAppsIndex } from './scanner.ts';
import { subscribe, upsertShadowEntry } from './shadow-registry.ts';
import { wasDeleted } from './tombstones.ts';

export { removeAppIndex } from './index-database.ts';
export { removeShadowEntry } from './shadow-registry.ts';
export { markDeletedAppTombstone } from './tombstones.ts';

export function start(): void {
  handleOrReject('apps-index:list', scanAppsIndex);
  handle('kivoagent:refresh-app-from-disk', refreshAppFromDisk);
  initShadowRegistryIPC();
}

/** Fills the registry first, so that the stored apps are not broadcast as new installs. */
export function loadRegistry(): Disposer {
  try {
    for (const entry of loadAllAppIndex()) upsertShadowEntry(entry);
  } catch (error) {
    // The apps themselves still work: they are listed from their folders.
    console.warn('[apps-index] cannot load the index:', messageOf(error));
  }
  const unsubscribe = subscribe(broadcastRegistryEvent);
  return () => {
    unsubscribe();
    closeAppIndex();
  };
}

async function refreshAppFromDisk(appId: string) {
  if (!isText(appId)) throw new Error('invalid appId');
  if (!isSafeId(appId) || appId.length > 128) {
    console.warn(
      `[kivoagent:refresh-app-from-disk] invalid appId shape: ${String(appId).slice(0, 64)}`,
    );
    throw new Error('invalid appId shape');
  }
  // A full scan, since only that can tell whether the app is hidden as a duplicate.
  const apps = await scanAppsIndex();
  // A copy of the app may still have its id in the manifest.
  const entry =
    apps.find((app) => app.appId === appId) ??
    apps.find((app) => app.package.manifest.id === appId);
  if (!entry) throw new Error(wasDeleted(appId) ? 'DELETED: by the user' : 'not found');
  return { ok: true, entry } as const;
}
