// An app has one live page: two would overwrite each other's data.
import { isUnattended } from '../app-access/unattended.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';

/**
 * Closes the view that the app's tool calls and wakes were given, before a frame takes over. False if the
 * view is at work or in another window, and has to stay.
 */
export function closeHiddenView(appId: string): boolean {
  const manager = getAppViewManager();
  if (!manager?.getViewEntry(appId)) return true;
  const isInUse = manager.surfaces.locationOf(appId)?.kind === 'app-window-tab';
  if (isInUse || manager.isBusy(appId) || isUnattended(appId)) return false;
  manager.destroyView(appId);
  return true;
}
