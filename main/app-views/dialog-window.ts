import { getMainWindow } from '../core/main-window.ts';
import { getAppViewManager } from './current-manager.ts';

/** The window for an app's dialogs: an app in a window of its own may hide the main one. */
export const findDialogWindow = (appId: string) => findDialogPlace(appId).window;

/** Also the page, unless the app is in a frame of the shell's. */
export function findDialogPlace(appId: string) {
  const view = getAppViewManager()?.getViewEntry(appId)?.view;
  return { window: view?.window ?? getMainWindow(), page: view?.page };
}
