import { getMainWindow } from '../core/main-window.ts';
import { getAppViewManager } from './current-manager.ts';

/** The window for an app's dialogs: an app in a window of its own may hide the main one. */
export const findDialogWindow = (appId: string) =>
  getAppViewManager()?.getViewEntry(appId)?.view.window ?? getMainWindow();
