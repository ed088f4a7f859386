import type { BrowserWebBridgeTabInfo } from '../../../contracts/browser/tabs.ts';
import { noteAgentAction } from '../../browser-host/agent-tabs.ts';
import * as tabs from '../../browser-host/tab-commands.ts';
import { dialogsOf } from '../dialog-watcher.ts';
import { assertAllowedHost, assertWebUrl } from '../guards.ts';
import { followLoad, waitForLoad, waitForStart } from '../page-load.ts';
import { sendGateOf } from '../send-gate.ts';
import { assertNoUserText, awaitPause, awaitTarget, type Tab } from '../tab-access.ts';
import { absoluteUrl, optionalFlag, tabHandle } from './arguments.ts';
import { defineProductTool, findTab, type ToolCall } from './product-tool.ts';

const optionalTab = { tabHandle: tabHandle.optional() };

function requireOpen<T>(found: T | null): T {
  if (!found) throw new Error('BROWSER_NOT_ACTIVE: Browser app has no live tab registry');
  return found;
}

function requireTab<T>(found: T | null | undefined, action: string): T {
  if (!found) throw new Error(`TAB_NOT_FOUND: target tab disappeared before ${action}`);
  return found;
}

async function describeTab(call: ToolCall, { tabHandle }: { tabHandle: string }) {
  const tab = tabs.getBrowserWebBridgeTab(call.appId, tabHandle);
  const listing = tabs
    .listBrowserWebBridgeTabs(call.appId)
    ?.find((one) => one.tabHandle === tabHandle);
  if (!tab || !listing) return undefined;
  if (tab.url !== 'about:blank') {
    await sendGateOf(call.browserRun).noteRead(tab, `${listing.title} ${listing.url}`);
  }
  return listing;
}

/**
 * For a tool that shows, leaves or closes a tab, which becomes the run's own. A tab that the user has
 * come to during the run is the user's.
 */
async function claimTab(call: ToolCall, handle: string | undefined): Promise<Tab> {
  const { browserRun: run } = call;
  await awaitPause(run);
  const tab = handle ? findTab(call, handle) : await awaitTarget(run);
  call.tab = tab;
  if (tab.isActive && tab.tabHandle !== run.tabHandle) {
    throw new Error('STALE_TAB_GENERATION: the user is in this tab. Use browser_new_tab.');
  }
  return tab;
}

/** Answers once the new document is there, so that the agent's next call sees it. */
async function loadInTab(
  call: ToolCall,
  handle: string | undefined,
  action: 'reload' | 'back' | 'forward',
  start: (appId: string, tabHandle: string) => BrowserWebBridgeTabInfo | null,
) {
  const { browserRun: run } = call;
  const tab = await claimTab(call, handle);
  assertNoUserText(tab, run.startedAt);
  noteAgentAction(tab.appId, tab.tabHandle, sendGateOf(run).guardOf(tab));
  await dialogsOf(tab.page).dismiss();
  await followLoad(tab.page, async (load) => {
    const { canBack, canForward } = requireTab(start(tab.appId, tab.tabHandle), action);
    run.tabHandle = tab.tabHandle;
    if ({ reload: true, back: canBack, forward: canForward }[action]) await waitForStart(load);
    await waitForLoad(tab.page, () => load.isDomReady);
  });
  return { tab: requireTab(await describeTab(call, tab), action) };
}

export const tabTools = [
  defineProductTool({
    name: 'browser_list_tabs',
    description: 'Lists the tabs of the browser.',
    input: {},
    async run(_args, call) {
      const { appId, browserRun } = call;
      const open = requireOpen(tabs.listBrowserWebBridgeTabs(appId));
      const all = (await Promise.all(open.map((tab) => describeTab(call, tab)))).flatMap(
        (tab) => tab ?? [],
      );
      const activeTab = all.find((tab) => tab.isActive) ?? null;
      return {
        tabs: all,
        ownTabHandle: browserRun.tabHandle,
        activeTab,
        activeTabHandle: activeTab?.tabHandle ?? null,
        activeNetworkRisk: activeTab?.networkRisk ?? null,
        partitionId: tabs.getBrowserWebBridgeRegistry(appId)?.partitionId,
      };
    },
  }),
  defineProductTool({
    name: 'browser_active_tab',
    description:
      'Describes the tab that the user sees. You work in your own, `ownTabHandle`, while the user sees that.',
    input: {},
    async run(_args, call) {
      const tab = tabs.getBrowserWebBridgeActiveTab(call.appId);
      if (!tab) throw new Error('BROWSER_NOT_ACTIVE: no active Browser tab is available');
      call.tab = tab;
      const { tabHandle, partitionId } = tab;
      const ownTabHandle = call.browserRun.tabHandle ?? tabHandle;
      const described = await describeTab(call, tab);
      return { tab: described, tabHandle, activeTabHandle: tabHandle, ownTabHandle, partitionId };
    },
  }),
  defineProductTool({
    name: 'browser_new_tab',
    description: 'Opens a tab, optionally at a web address, and makes it the active one.',
    input: { url: absoluteUrl.optional() },
    async run({ url }, call) {
      const { appId, browserRun } = call;
      const { partitionId, agentAllowlist } = requireOpen(tabs.getBrowserWebBridgeRegistry(appId));
      const gate = sendGateOf(browserRun);
      if (url) {
        assertWebUrl(url);
        assertAllowedHost(url, agentAllowlist);
        const active = tabs.getBrowserWebBridgeActiveTab(appId);
        if (active) await gate.assertMayOpen(active, url);
      }
      await awaitPause(browserRun);
      const created = requireOpen(
        await tabs.createBrowserWebBridgeTab(appId, url, (tab) => {
          browserRun.tabHandle = tab.tabHandle;
          noteAgentAction(appId, tab.tabHandle, gate.guardOf(tab, { composedAddress: url }));
        }),
      );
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
      const tab = findTab(call, tabHandle);
      const loadError = await followLoad(tab.page, async (load) => {
        await waitForLoad(tab.page, () => load.isDomReady);
        return load.failure;
      });
      await gate.assertNotRefused();
      return {
        tab: await describeTab(call, tab),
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
    async run(args, call) {
      const { tabHandle } = args;
      const { appId } = await claimTab(call, tabHandle);
      const tab = requireTab(tabs.switchBrowserWebBridgeTab(appId, tabHandle), 'switch');
      call.browserRun.tabHandle = tabHandle;
      return { tab: await describeTab(call, tab), activeTabHandle: tabHandle };
    },
  }),
  defineProductTool({
    name: 'browser_close_tab',
    description: 'Closes a tab.',
    input: { tabHandle },
    async run(args, call) {
      const tab = await claimTab(call, args.tabHandle);
      assertNoUserText(tab, call.browserRun.startedAt);
      const { tabHandle } = tab;
      const closed = requireTab(tabs.closeBrowserWebBridgeTab(tab.appId, tabHandle), 'close');
      const { activeTab } = closed;
      if (tabHandle === call.browserRun.tabHandle) {
        call.browserRun.tabHandle = activeTab?.tabHandle;
      }
      return { ...closed, activeTab: activeTab && (await describeTab(call, activeTab)) };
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
    async run(args, call) {
      const tab = await claimTab(call, args.tabHandle);
      const stopped = requireTab(tabs.stopBrowserWebBridgeTab(tab.appId, tab.tabHandle), 'stop');
      call.browserRun.tabHandle = tab.tabHandle;
      return { tab: await describeTab(call, stopped) };
    },
  }),
];
