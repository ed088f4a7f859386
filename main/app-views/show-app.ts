import { showMainWindow } from '../core/main-window.ts';
import { pushToShell } from '../ipc/push.ts';
import { getAppViewManager } from './current-manager.ts';
import { appViewPorts } from './ports.ts';

/** Brings the app to the front, in whichever window it is open. */
export async function showApp(appId: string): Promise<void> {
  const location = getAppViewManager()?.surfaces.locationOf(appId);
  if (location?.kind === 'app-window-tab') return appViewPorts.findAppWindow()?.showTab(appId);
  pushToShell('kivo:app-show-requested', { appId });
  await showMainWindow();
}
