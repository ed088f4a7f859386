// Answers `kivostrell.browser` in the page of a browser-style app.
import type { BrowserCalls } from '../../contracts/ipc/browser.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { type Caller, type CallerKind, handleFrom } from '../ipc/registry.ts';
import {
  browserEnvironmentDiagnosticsEnabled,
  collectBrowserEnvironmentDiagnostics,
} from './diagnostics.ts';
import { cancelDownload, showDownload } from './downloads.ts';
import { mayLeave } from './leaving.ts';
import { placeInShell, readRectangle } from './placement.ts';
import { findTabGroup } from './registry.ts';
import type { BrowserTab } from './tab.ts';
import { describeTab, getBrowserWebBridgeTab } from './tab-commands.ts';
import type { TabGroup } from './tab-group.ts';

const anyPage: CallerKind[] = ['app', 'other', 'shell'];

/** Only the page in the app's view counts: a silent render of the same app drives no tabs. */
function findGroupOf({ appId, frameId }: Caller): TabGroup | undefined {
  const group = findTabGroup(appId);
  return group?.shell.page.frames.some(({ id }) => id === frameId) ? group : undefined;
}

function forGroup<Args extends unknown[], T>(answer: (group: TabGroup, ...args: Args) => T) {
  return (caller: Caller, ...args: Args) => {
    const group = findGroupOf(caller);
    return group ? answer(group, ...args) : null;
  };
}

function forTab(act: (group: TabGroup, tab: BrowserTab, argument: unknown) => unknown) {
  return async (caller: Caller, tabId: unknown, argument?: unknown): Promise<true | null> => {
    const group = findGroupOf(caller);
    const tab = group?.tabs.get(tabId);
    if (!group || !tab) return null;
    await act(group, tab, argument);
    return true;
  };
}

/** The user acts on this tab, so it comes to the front and takes the keyboard. */
function forActivatedTab(act: (tab: BrowserTab, argument: unknown) => unknown) {
  return forTab((group, tab, argument) => {
    group.activate(tab);
    group.focusActiveTab({ waitsForPage: true });
    return act(tab, argument);
  });
}

/** As above, for what takes the tab's page away. */
function forLeftTab(act: (tab: BrowserTab, argument: unknown) => unknown) {
  const leave = forActivatedTab(act);
  return async (caller: Caller, tabId: unknown, argument?: unknown) => {
    const group = findGroupOf(caller);
    const tab = group?.tabs.get(tabId);
    if (!group || !tab || (await mayLeave(group, tab))) return leave(caller, tabId, argument);
    // The app's page shows where the tab was to go.
    tab.reportPage();
    return true as const;
  };
}

const handlers: {
  [C in keyof BrowserCalls]: (
    caller: Caller,
    ...args: Parameters<BrowserCalls[C]>
  ) => ReturnType<BrowserCalls[C]> | Promise<ReturnType<BrowserCalls[C]>>;
} = {
  'kivostrell:browser:newTab': forGroup((group, url?: unknown) => {
    const tab = group.createTab();
    const firstUrl = typeof url === 'string' ? url : group.takeDefaultUrl();
    if (firstUrl) tab.navigate(firstUrl);
    return tab.id;
  }),
  'kivostrell:browser:listTabs': forGroup((group) =>
    [...group.tabs.values()].map((tab) => {
      const { problem, isAwaited, wishes } = tab;
      return { ...describeTab(group, tab), problem, isAwaited, wish: wishes.open };
    }),
  ),
  'kivostrell:browser:navigate': forLeftTab((tab, url) => tab.navigate(String(url))),
  'kivostrell:browser:back': forLeftTab((tab) => tab.go('back')),
  'kivostrell:browser:forward': forLeftTab((tab) => tab.go('forward')),
  'kivostrell:browser:reload': forLeftTab((tab, force) => tab.reload(force === true)),
  'kivostrell:browser:stop': forActivatedTab((tab) => tab.page.stop()),
  'kivostrell:browser:closeTab': forGroup(async (group, tabId: unknown) => {
    const tab = group.tabs.get(tabId);
    if (tab && (await mayLeave(group, tab))) group.closeTab(tab);
    return true as const;
  }),
  'kivostrell:browser:activateTab': forGroup((group, tabId: unknown) => {
    const tab = group.tabs.get(tabId);
    if (!tab) return false;
    group.activate(tab);
    group.focusActiveTab();
    return true;
  }),
  'kivostrell:browser:openDevTools': forTab((_group, tab) => tab.page.openDevTools()),
  'kivostrell:browser:setTabBounds': forTab((group, tab, rectangle) => {
    const bounds = readRectangle(rectangle);
    const { view, page } = group.shell;
    // An unusable report never replaces a usable place.
    if (placeInShell(bounds, view.bounds, page.zoomFactor)) tab.bounds = bounds;
    group.layOut();
  }),
  'kivostrell:browser:answerWish': forTab((_group, tab, isAllowed) =>
    tab.wishes.answer(isAllowed === true),
  ),
  'kivostrell:browser:showDownload': forGroup((_group, downloadId: unknown) => {
    showDownload(downloadId);
    return true as const;
  }),
  'kivostrell:browser:cancelDownload': forGroup((_group, downloadId: unknown) => {
    cancelDownload(downloadId);
    return true as const;
  }),
  'kivostrell:browser:environmentDiagnostics': async (caller, tabId) => {
    const fail = (error: string) => ({ ok: false as const, error });
    if (!browserEnvironmentDiagnosticsEnabled()) return fail('DIAGNOSTICS_DISABLED');
    const group = findGroupOf(caller);
    if (!group) return fail('BROWSER_REGISTRY_NOT_FOUND');
    const tabHandle = tabId && typeof tabId === 'string' ? tabId : group.activeTab?.id;
    const target = tabHandle && getBrowserWebBridgeTab(group.shell.appId, tabHandle);
    if (!target) return fail('TAB_NOT_FOUND');
    return collectBrowserEnvironmentDiagnostics(target).then(
      (diagnostics) => ({ ok: true, diagnostics }),
      (error) => fail(messageOf(error)),
    );
  },
};

export function registerBrowserChannels(): void {
  for (const [channel, handler] of Object.entries(handlers)) {
    handleFrom(channel as keyof BrowserCalls, anyPage, handler as () => null);
  }
}
