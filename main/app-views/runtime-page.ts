// Lends an app's page to a tool that operates it in the user's place.
import { isUnattended, markUnattended } from '../app-access/unattended.ts';
import { hasServedApp } from '../app-content/served-folder.ts';
import { findTrialCopy } from '../app-home/trial-copies.ts';
import { getAppViewManager } from './current-manager.ts';
import { hasFrame } from './framed-pages.ts';
import type { AppViewEntry } from './view-entry.ts';

export type RuntimePage = AppViewEntry & { release(): void };

/**
 * The app's page, in a headless view if nobody has opened it. Until `release` it renders and takes
 * input even while hidden, opens no window or dialog, and isn't hibernated.
 */
export async function openRuntimePage(appId: string): Promise<RuntimePage | undefined> {
  const manager = getAppViewManager();
  if (!manager || !(manager.getViewEntry(appId) ?? (await hasServedApp(appId)))) return undefined;

  const endUnattended = markUnattended(appId);
  const entry = await manager.ensureAppLoaded(appId).catch(() => undefined);
  if (!entry || entry.page.isDestroyed) {
    endUnattended();
    return undefined;
  }
  const copy = findTrialCopy(appId);
  if (copy) copy.isLoading = false;
  const unpark = entry.view.park({ isInteractive: true });
  const allowDialogs = entry.page.dismissDialogs(() => {});
  const release = () => {
    allowDialogs();
    unpark();
    endUnattended();
    // The user's own page is in a frame, and would be overwritten by one that stays beside it.
    const isUnneeded = hasFrame(appId) && !isUnattended(appId) && !manager.isBusy(appId);
    if (isUnneeded) manager.destroyView(appId);
  };
  return { ...entry, release };
}
