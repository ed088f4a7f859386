import { onAppsRenamed } from '../core/given-names.ts';
import { type Caller, receive } from '../ipc/registry.ts';
import { AppWindowManager } from './app-window-manager.ts';

const manager = new AppWindowManager();

export const getAppWindowManager = () => manager;

export function start(): void {
  onAppsRenamed(() => manager.sendState());
  receive('app-window:set-theme', (_shell, mode) => manager.setTheme(mode));
  const from = ['other'] as const;
  receive('app-window:select-tab', (caller, appId) => managerFor(caller)?.selectTab(appId), from);
  receive(
    'app-window:close-tab',
    (caller, appId) => {
      managerFor(caller)?.closeTab(appId);
      managerFor(caller)?.focusTab();
    },
    from,
  );
  receive('app-window:tabs-end', (caller, x) => managerFor(caller)?.setTabsEnd(x), from);
}

const managerFor = ({ frameId }: Caller) => (manager.isTabBar(frameId) ? manager : undefined);
