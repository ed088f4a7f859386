// An app has one live page: two would overwrite each other's data.
import { isUnattended } from '../app-access/unattended.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { readKeptState } from '../app-views/loading/kept-state.ts';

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

/** The same for the user's own view. The frame gets what they have typed into it. */
export async function leaveView(appId: string): Promise<boolean> {
  const manager = getAppViewManager();
  const entry = manager?.getViewEntry(appId);
  const state = entry && (await readKeptState(entry));
  if (!closeHiddenView(appId)) return false;
  if (state) manager?.loader.keptStates.set(appId, state);
  return true;
}
