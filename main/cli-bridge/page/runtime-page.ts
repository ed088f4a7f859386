import { readServedManifest, resolveServedFolder } from '../../app-content/served-folder.ts';
import { withContainerLock } from '../../app-home/container-lock.ts';
import { getAppViewManager } from '../../app-views/current-manager.ts';
import type { AppViewEntry } from '../../app-views/view-entry.ts';
import { BridgeError } from '../http.ts';

export type RuntimePage = Pick<AppViewEntry, 'page' | 'view'> & { release(): void };

/**
 * The app's page, in a headless view if nobody has opened it. Until `release` it renders and takes
 * input even while hidden, and isn't hibernated.
 */
export async function openRuntimePage(appId: string): Promise<RuntimePage | undefined> {
  const manager = getAppViewManager();
  // The lock waits out a merge, during which the app's folders are being moved.
  const hasFiles = () =>
    withContainerLock(appId, async () => readServedManifest(resolveServedFolder(appId)));
  if (!manager || !(manager.getViewEntry(appId) ?? (await hasFiles()))) return undefined;
  const entry = await manager.ensureAppLoaded(appId).catch(() => undefined);
  if (!entry || entry.page.isDestroyed) return undefined;

  const { page, view, companions } = entry;
  const unpark = view.park();
  const busy = { isBusy: () => true };
  companions.push(busy);
  const release = () => {
    companions.splice(companions.indexOf(busy), 1);
    unpark();
  };
  return { page, view, release };
}

export async function requireRuntimePage(appId: string): Promise<RuntimePage> {
  const runtime = await openRuntimePage(appId);
  if (runtime) return runtime;
  const message = `the page of ${appId} is not available; is the app installed?`;
  throw new BridgeError(503, `E_RUNTIME_UNAVAILABLE: ${message}`, { message });
}
