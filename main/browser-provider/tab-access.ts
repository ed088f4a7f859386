// How the agent gets at a tab of the Browser app: lookup, allowlist, debugger and audit.
import { getAppViewManager } from '../app-views/current-manager.ts';
import {
  type BrowserWebBridgeTabTarget,
  getBrowserWebBridgeActiveTab,
  getBrowserWebBridgeRegistry,
  getBrowserWebBridgeTab,
  invalidateBrowserWebBridgeTab,
  prepareBrowserWebBridgeTabForCapture,
} from '../browser-host/tab-commands.ts';
import { assertAllowedHost } from './guards.ts';
import { drivePage, type PageDriver, poll } from './page-driver.ts';

const FIRST_TAB_TIMEOUT_MS = 10_000;

export type Tab = BrowserWebBridgeTabTarget;

/** A run in the Browser app's own chat. */
export interface BrowserRun {
  appId: string;
  sessionId?: string;
}

/** A task from another chat can reach the app's agent while the app is closed: it opens unseen. */
export async function ensureBrowserOpen(appId: string): Promise<void> {
  if (getBrowserWebBridgeRegistry(appId)) return;
  await getAppViewManager()?.ensureAppLoaded(appId);
  // The app's page opens the first tab, unless the user has switched tabs off.
  const hasSettled = () =>
    !getBrowserWebBridgeRegistry(appId) || getBrowserWebBridgeActiveTab(appId) !== null;
  await poll(hasSettled, Boolean, FIRST_TAB_TIMEOUT_MS);
}

export function requireActiveTab(appId: string): Tab {
  const tab = getBrowserWebBridgeActiveTab(appId);
  if (!tab) throw new Error('BROWSER_NOT_ACTIVE: no active Browser tab is available');
  return tab;
}

/** Throws unless the agent may, and can, work inside the tab's current page. */
export function assertUsable({ url, agentAllowlist, problem }: Tab): void {
  assertAllowedHost(url, agentAllowlist);
  const advice = 'reload it, or navigate elsewhere';
  if (problem?.kind === 'renderer-gone') throw new Error(`TAB_CRASHED: ${advice}`);
  if (problem?.kind === 'unresponsive') throw new Error(`TAB_UNRESPONSIVE: ${advice}`);
}

/** The tab keeps rendering meanwhile, even if the user looks at another app. */
export async function driveTab<T>(
  { appId, tabHandle, page, agentAllowlist }: Tab,
  signal: AbortSignal | undefined,
  work: (driver: PageDriver) => Promise<T>,
): Promise<T> {
  const { release } = prepareBrowserWebBridgeTabForCapture(appId, tabHandle);
  const onAttachRecovery = () => void invalidateBrowserWebBridgeTab(appId, tabHandle);
  const assertAllowed = () => {
    const tab = getBrowserWebBridgeTab(appId, tabHandle);
    if (tab) assertAllowedHost(tab.url, agentAllowlist);
  };
  try {
    return await drivePage(page, { signal, onAttachRecovery }, (driver) =>
      work(withCheck(driver, assertAllowed)),
    );
  } catch (error) {
    if (page.isDestroyed) throw new Error('TAB_CLOSED: the tab was closed during the action');
    throw error;
  } finally {
    release?.();
  }
}

/** Repeats the check before each script: while an action waits, the tab may go to another host. */
export const withCheck = (driver: PageDriver, check: () => void): PageDriver => ({
  ...driver,
  async run(script, options) {
    check();
    return driver.run(script, options);
  },
});

const auditPolicy = {
  appChatCompatible: true,
  officialBrowserAppAllowed: true,
  requiresVisibleTab: true,
  requiresAudit: true,
};

export const PRODUCT_TOOL_METADATA = {
  providerKind: 'browser-webbridge-product',
  source: 'browser-kivoapp-product-tool',
  ...auditPolicy,
  productTool: true,
};

const visibleTabBrowserToolMetadata = (tool: string) => ({
  providerKind: 'visible-tab',
  source: 'standard-browser-tool',
  ...auditPolicy,
  productTool: false,
  // These run any code or command that the agent writes.
  riskLevel: ['browser_eval', 'browser_cdp'].includes(tool) ? 'high' : 'medium',
});

/** Arguments are never logged: they may hold a password. Nor are messages, which may quote them. */
export function audit(
  run: BrowserRun,
  tool: string,
  tab: Tab | undefined,
  error?: string,
  toolMetadata: object = visibleTabBrowserToolMetadata(tool),
): void {
  const { tabHandle, tabGeneration, partitionId, url } = tab ?? {};
  const record = {
    target: 'Browser WebBridge visible tab',
    ...{ tool, ok: error === undefined, appId: run.appId, sessionId: run.sessionId },
    ...{ tabHandle, tabGeneration, partitionId, url },
    error: error && errorCodeOf(error),
    toolMetadata,
  };
  console.info('[browser-provider:visible-tab]', JSON.stringify(record));
}

export const errorCodeOf = (message: string, otherwise = 'CDP_COMMAND_FAILED') =>
  /^([A-Z]+(?:_[A-Z]+)+|TIMEOUT): /.exec(message)?.[1] ?? otherwise;
