import type { BrowserWebBridgeTabInfo } from '../../../contracts/browser/tabs.ts';
import * as tabs from '../../browser-host/tab-commands.ts';
import { dialogsOf } from '../dialog-watcher.ts';
import { assertAllowedHost, assertWebUrl } from '../guards.ts';
import { followLoad, waitForLoad, waitForStart } from '../page-load.ts';
import type { Tab } from '../tab-access.ts';
import { absoluteUrl, optionalFlag, tabHandle } from './arguments.ts';
import { defineProductTool, resolveTab, type ToolCall } from './product-tool.ts';

const optionalTab = { tabHandle: tabHandle.optional() };

function requireOpen<T>(found: T | null): T {
  if (!found) throw new Error('BROWSER_NOT_ACTIVE: Browser app has no live tab registry');
  return found;
}

function requireTab<T>(found: T | null | undefined, action: string): T {
  if (!found) throw new Error(`TAB_NOT_FOUND: target tab disappeared before ${action}`);
  return found;
}

const findListing = ({ appId, tabHandle }: Tab) =>
  tabs.listBrowserWebBridgeTabs(appId)?.find((tab) => tab.tabHandle === tabHandle);

/** Answers once the new document is there, so that the agent's next call sees it. */
async function loadInTab(
  call: ToolCall,
  handle: string | undefined,
  action: 'reload' | 'back' | 'forward',
  start: (appId: string, tabHandle: string) => BrowserWebBridgeTabInfo | null,
) {
  const tab = resolveTab(call, handle);
  await dialogsOf(tab.page).dismiss();
  await followLoad(tab.page, async (load) => {
    const { canBack, canForward } = requireTab(start(tab.appId, tab.tabHandle), action);
    if ({ reload: true, back: canBack, forward: canForward }[action]) await waitForStart(load);
    await waitForLoad(tab.page, () => load.isDomReady);
  });
  return { tab: requireTab(findListing(tab), action) };
}

export const tabTools = [
  defineProductTool({
    name: 'browser_list_tabs',
    description: 'Lists the tabs of the browser.',
    input: {},
    run(_args, { appId }) {
      const all = requireOpen(tabs.listBrowserWebBridgeTabs(appId));
      const activeTab = all.find((tab) => tab.isActive) ?? null;
      return {
        tabs: all,
        activeTab,
        activeTabHandle: activeTab?.tabHandle ?? null,
        activeNetworkRisk: activeTab?.networkRisk ?? null,
        partitionId: tabs.getBrowserWebBridgeRegistry(appId)?.partitionId,
      };
    },
  }),
  defineProductTool({
    name: 'browser_active_tab',
    description: 'Describes the tab that the user sees. The other browser tools act on it.',
    input: {},
    run(_args, call) {
      const tab = resolveTab(call, undefined);
      const { tabHandle, partitionId } = tab;
      return { tab: findListing(tab), tabHandle, activeTabHandle: tabHandle, partitionId };
    },
  }),
  defineProductTool({
    name: 'browser_new_tab',
    description: 'Opens a tab, optionally at a web address, and makes it the active one.',
    input: { url: absoluteUrl.optional() },
    async run({ url }, call) {
      const { partitionId, agentAllowlist } = requireOpen(
        tabs.getBrowserWebBridgeRegistry(call.appId),
      );
      if (url) {
        assertWebUrl(url);
        assertAllowedHost(url, agentAllowlist);
      }
      const created = requireOpen(await tabs.createBrowserWebBridgeTab(call.appId, url));
      const { lifecycleResult } = created;
      const { tabHandle } = created.tab;
      const { status = '', error = status } = lifecycleResult ?? {};
      if (['rejected', 'loadURL-error', 'timeout'].includes(status)) {
        const code = status === 'timeout' ? 'TIMEOUT' : 'NAVIGATION_FAILED';
        const details = JSON.stringify({ tabHandle, lifecycleResult });
        throw new Error(
          `${code}: New tab navigation did not start successfully: ${error} ${details}`,
        );
      }
      const tab = resolveTab(call, tabHandle);
      const loadError = await followLoad(tab.page, async (load) => {
        await waitForLoad(tab.page, () => load.isDomReady);
        return load.failure;
      });
      const listing = findListing(tab);
      return {
        tab: listing,
        tabHandle,
        activeTabHandle: tabHandle,
        partitionId,
        lifecycleResult,
        loadError,
      };
    },
  }),
  defineProductTool({
    name: 'browser_switch_tab',
    description: 'Makes a tab the active one.',
    input: { tabHandle },
    run(args, call) {
      const { appId, tabHandle } = resolveTab(call, args.tabHandle);
      const tab = requireTab(tabs.switchBrowserWebBridgeTab(appId, tabHandle), 'switch');
      return { tab, activeTabHandle: tabHandle };
    },
  }),
  defineProductTool({
    name: 'browser_close_tab',
    description: 'Closes a tab.',
    input: { tabHandle },
    run(args, call) {
      const { appId, tabHandle } = resolveTab(call, args.tabHandle);
      return requireTab(tabs.closeBrowserWebBridgeTab(appId, tabHandle), 'close');
    },
  }),
  defineProductTool({
    name: 'browser_reload',
    description: 'Reloads a tab; with `force`, past the cache.',
    input: { ...optionalTab, force: optionalFlag('force') },
    async run({ tabHandle, force = false }, call) {
      const reload = (appId: string, handle: string) =>
        tabs.reloadBrowserWebBridgeTab(appId, handle, force);
      return { ...(await loadInTab(call, tabHandle, 'reload', reload)), force };
    },
  }),
  defineProductTool({
    name: 'browser_back',
    description: 'Goes one step back in the history of a tab.',
    input: optionalTab,
    run: (args, call) => loadInTab(call, args.tabHandle, 'back', tabs.goBackBrowserWebBridgeTab),
  }),
  defineProductTool({
    name: 'browser_forward',
    description: 'Goes one step forward in the history of a tab.',
    input: optionalTab,
    run: (args, call) =>
      loadInTab(call, args.tabHandle, 'forward', tabs.goForwardBrowserWebBridgeTab),
  }),
  defineProductTool({
    name: 'browser_stop',
    description: 'Stops the loading of a tab.',
    input: optionalTab,
    run(args, call) {
      const { appId, tabHandle } = resolveTab(call, args.tabHandle);
      return { tab: requireTab(tabs.stopBrowserWebBridgeTab(appId, tabHandle), 'stop') };
    },
  }),
];
