// The tabs as the agent's tools and the app probe use them. Null means that the tab is gone.
import type { Page } from '@kivostrell/desktop-runtime/interface';
import type {
  BrowserWebBridgeNewTabResult,
  BrowserWebBridgeTabInfo,
  TabProblem,
} from '../../contracts/browser/tabs.ts';
import { findTabGroup } from './registry.ts';
import type { BrowserTab } from './tab.ts';
import type { TabGroup } from './tab-group.ts';

export interface BrowserWebBridgeTabTarget
  extends Omit<BrowserWebBridgeTabInfo, 'isLoading' | 'canBack' | 'canForward'> {
  appId: string;
  partitionId: string;
  partitionString: string;
  /** From the manifest, for `checkUrlAllowed`. */
  agentAllowlist: unknown;
  page: Page;
  problem: TabProblem | undefined;
  /** Rises with each document that the tab shows. */
  documentCount: number;
}

export function describeTab(group: TabGroup, tab: BrowserTab): BrowserWebBridgeTabInfo {
  const { title, isLoading, canGoBack, canGoForward } = tab.page;
  return {
    tabHandle: tab.id,
    tabGeneration: tab.generation,
    url: tab.url,
    title,
    isActive: tab === group.activeTab,
    isLoading,
    canBack: canGoBack,
    canForward: canGoForward,
    networkRisk: tab.networkRisk,
  };
}

function describeGroup({ shell, config, session }: TabGroup) {
  return {
    appId: shell.appId,
    partitionId: config.partitionId,
    partitionString: session.partition,
  };
}

/** Without a handle it is the active tab. */
function withTab<T>(
  appId: string,
  tabHandle: string | undefined,
  use: (group: TabGroup, tab: BrowserTab) => T,
): T | null {
  const group = findTabGroup(appId);
  const tab = tabHandle === undefined ? group?.activeTab : group?.tabs.get(tabHandle);
  return group && tab ? use(group, tab) : null;
}

/** Like the user's, the agent's actions bring their tab to the front. */
function actOnTab(appId: string, tabHandle: string, act?: (tab: BrowserTab) => unknown) {
  return withTab(appId, tabHandle, (group, tab) => {
    group.activate(tab);
    act?.(tab);
    return describeTab(group, tab);
  });
}

function toTarget(group: TabGroup, tab: BrowserTab): BrowserWebBridgeTabTarget {
  const { agentAllowlist } = group.config;
  const { page, problem, documentCount } = tab;
  const facts = { agentAllowlist, page, problem, documentCount };
  return { ...describeGroup(group), ...describeTab(group, tab), ...facts };
}

export const getBrowserWebBridgeActiveTab = (appId: string) => withTab(appId, undefined, toTarget);

export const getBrowserWebBridgeTab = (appId: string, tabHandle: string) =>
  withTab(appId, tabHandle, toTarget);

/** Null if the app is not open, or not a browser. */
export function listBrowserWebBridgeTabs(appId: string): BrowserWebBridgeTabInfo[] | null {
  const group = findTabGroup(appId);
  return group ? [...group.tabs.values()].map((tab) => describeTab(group, tab)) : null;
}

export function getBrowserWebBridgeRegistry(appId: string) {
  const group = findTabGroup(appId);
  return group ? { ...describeGroup(group), agentAllowlist: group.config.agentAllowlist } : null;
}

/** Call it after changing a page in a way that causes no event. Returns the new generation. */
export const invalidateBrowserWebBridgeTab = (appId: string, tabHandle: string) =>
  withTab(appId, tabHandle, (_group, tab) => ++tab.generation);

export async function createBrowserWebBridgeTab(
  appId: string,
  url?: string,
  beforeLoad?: (tab: BrowserWebBridgeTabTarget) => void,
): Promise<BrowserWebBridgeNewTabResult | null> {
  const group = findTabGroup(appId);
  if (!group) return null;
  const tab = group.createAnnouncedTab(url);
  beforeLoad?.(toTarget(group, tab));
  const lifecycleResult = url ? await tab.navigate(url) : undefined;
  return { tab: describeTab(group, tab), lifecycleResult };
}

/** True once loading has begun or was refused; false if the tab is gone. */
export async function navigateBrowserWebBridgeTab(appId: string, tabHandle: string, url: string) {
  const lifecycle = await withTab(appId, tabHandle, (group, tab) => {
    group.activate(tab);
    return tab.navigate(url);
  });
  return lifecycle !== null;
}

export const switchBrowserWebBridgeTab = (appId: string, tabHandle: string) =>
  actOnTab(appId, tabHandle);

export const reloadBrowserWebBridgeTab = (appId: string, tabHandle: string, force?: boolean) =>
  actOnTab(appId, tabHandle, (tab) => tab.reload(force));

export const goBackBrowserWebBridgeTab = (appId: string, tabHandle: string) =>
  actOnTab(appId, tabHandle, (tab) => tab.go('back'));

export const goForwardBrowserWebBridgeTab = (appId: string, tabHandle: string) =>
  actOnTab(appId, tabHandle, (tab) => tab.go('forward'));

export const stopBrowserWebBridgeTab = (appId: string, tabHandle: string) =>
  actOnTab(appId, tabHandle, (tab) => tab.page.stop());

export function closeBrowserWebBridgeTab(appId: string, tabHandle: string) {
  return withTab(appId, tabHandle, (group, tab) => {
    group.closeTab(tab);
    return { closedTabHandle: tab.id, activeTab: withTab(appId, undefined, describeTab) };
  });
}

/**
 * Keeps the tab rendering until `release`, so that screenshots and input work while it is out of
 * sight. The user sees no change and keeps the keyboard.
 */
export function prepareBrowserWebBridgeTabForCapture(
  appId: string,
  tabHandle?: string,
): { ok: boolean; reason?: string; release?: () => void } {
  const release = withTab(appId, tabHandle, (_group, { view }) =>
    view.park({ isInteractive: true }),
  );
  if (release) return { ok: true, release };
  if (!findTabGroup(appId)) return { ok: false, reason: 'registry-unavailable' };
  return { ok: false, reason: tabHandle ? 'tab-unavailable' : 'active-tab-unavailable' };
}
