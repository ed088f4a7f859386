import { BROWSER_MEMBERS } from '../../contracts/app-bridge/browser-members.ts';
import { partitionIdOf } from '../app-views/app-manifest.ts';
import type { CreateViewCompanion } from '../app-views/companion.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { lazy } from '../core/lazy.ts';
import { registerOnFirstUse } from '../ipc/registry.ts';

const registry = lazy(() => import('./registry.ts'));

export function start(): void {
  const channels = BROWSER_MEMBERS.map((name) => `kivostrell:browser:${name}` as const);
  registerOnFirstUse(channels, async () => {
    // An app's registration waits for the same module, and so comes before its first call.
    await registry.load();
    (await import('./channels.ts')).registerBrowserChannels();
  });
}

/** Gives a browser-style app its tabs, which then follow its view. */
export const createViewCompanion: CreateViewCompanion = (entry) => {
  const findGroup = () => registry.current?.findTabGroup(entry.appId);
  let wasOnScreen = false;
  const layOut = () => {
    const group = findGroup();
    group?.layOut();
    if (!group || entry.page.isLoading) return;
    // Whoever opens a browser expects to type an address, and its shortcuts to work.
    const isOnScreen = entry.view.window !== undefined && entry.view.isVisible;
    if (isOnScreen && !wasOnScreen) group.takeFocus();
    wasOnScreen = isOnScreen;
  };
  return {
    async onLoadStarted() {
      const manifest = getAppViewManager()?.getManifest(entry.appId);
      if (!manifest || !partitionIdOf(manifest)) return;
      (await registry.load()).registerBrowserApp(entry, manifest);
    },
    onLoadEnded: layOut,
    onPlaced: layOut,
    onHolesChanged: layOut,
    // Hibernating the app would close the user's tabs.
    isBusy: () => [...(findGroup()?.tabs.values() ?? [])].some((tab) => !tab.isBlank),
    dispose: () => registry.current?.unregisterBrowserApp(entry),
  };
};

/** False if the app has no tabs. */
export function closeActiveTab(appId: string): boolean {
  const group = registry.current?.findTabGroup(appId);
  group?.requestCloseTab();
  return group !== undefined;
}

export function describeActiveTab(appId: string) {
  const tab = registry.current?.findTabGroup(appId)?.activeTab;
  return tab && { tabHandle: tab.id, url: tab.page.url };
}

/** The page of the app's active tab, rendering until `release`; undefined if it has none to show. */
export function borrowActiveTab(appId: string) {
  const tab = registry.current?.findTabGroup(appId)?.activeTab;
  return tab && !tab.isBlank ? { page: tab.page, release: tab.view.park() } : undefined;
}
