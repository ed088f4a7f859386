// How the agent gets at a tab of the Browser app: its turn beside the user, allowlist, debugger and audit.
import { setTimeout as sleep } from 'node:timers/promises';
import { messageOf } from '../../contracts/message-of.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import {
  followAgentTab,
  hasUserText,
  isUserTyping,
  noteAgentAction,
  showAwaited,
} from '../browser-host/agent-tabs.ts';
import {
  type BrowserWebBridgeTabTarget,
  getBrowserWebBridgeActiveTab,
  getBrowserWebBridgeRegistry,
  getBrowserWebBridgeTab,
  invalidateBrowserWebBridgeTab,
  prepareBrowserWebBridgeTabForCapture,
} from '../browser-host/tab-commands.ts';
import { type BrowserRun, runEnded } from './browser-run.ts';
import { assertAllowedHost } from './guards.ts';
import { drivePage, type PageDriver, poll } from './page-driver.ts';
import { sendGateOf } from './send-gate.ts';

const FIRST_TAB_TIMEOUT_MS = 10_000;
/** How long a tool waits for the user before the agent gets an answer. */
const TURN_TIMEOUT_MS = 60_000;
const MAX_MOVES = 5;
const TAB_MOVED = 'TAB_MOVED';

export type Tab = BrowserWebBridgeTabTarget;

/** A task from another chat can reach the app's agent while the app is closed: it opens unseen. */
export async function ensureBrowserOpen(appId: string): Promise<void> {
  if (getBrowserWebBridgeRegistry(appId)) return;
  await getAppViewManager()?.ensureAppLoaded(appId);
  // The app's page opens the first tab, unless the user has switched tabs off.
  const hasSettled = () =>
    !getBrowserWebBridgeRegistry(appId) || getBrowserWebBridgeActiveTab(appId) !== null;
  await poll(hasSettled, Boolean, FIRST_TAB_TIMEOUT_MS);
}

/** The run's own tab, wherever the user is. */
export function requireRunTab(run: BrowserRun): Tab {
  const { appId } = run;
  const known = run.tabHandle ?? getBrowserWebBridgeActiveTab(appId)?.tabHandle;
  if (!known) throw new Error('BROWSER_NOT_ACTIVE: no active Browser tab is available');
  run.tabHandle = followAgentTab(appId, known);
  if (run.tabHandle !== known) run.openerHandle = known;
  const tab = getBrowserWebBridgeTab(appId, run.tabHandle);
  if (tab) return tab;
  if (run.openerHandle) {
    run.tabHandle = run.openerHandle;
    run.openerHandle = undefined;
    return requireRunTab(run);
  }
  const advice = 'Open one with browser_new_tab, or choose one with browser_switch_tab.';
  throw new Error(`TAB_CLOSED: your tab was closed. ${advice}`);
}

/** Undefined while the user looks at another tab, or types in this one. */
function resolveTarget(run: BrowserRun): Tab | undefined {
  if (run.signal?.aborted) throw new Error(runEnded);
  const tab = requireRunTab(run);
  return tab.isActive && !isUserTyping(run.appId, tab.tabHandle) ? tab : undefined;
}

/** Waits for the user to leave the run's tab to it, and shows that. */
export async function awaitTarget(run: BrowserRun): Promise<Tab> {
  const target = resolveTarget(run);
  if (target) return target;
  const { tabHandle } = requireRunTab(run);
  showAwaited(run.appId, tabHandle, true);
  try {
    const found = await poll(() => resolveTarget(run), Boolean, TURN_TIMEOUT_MS);
    if (found) return found;
  } finally {
    showAwaited(run.appId, tabHandle, false);
  }
  const advice = `The user is busy there. Finish without the browser, or go back to your tab with browser_switch_tab and the tabHandle ${tabHandle}.`;
  throw new Error(
    `STALE_TAB_GENERATION: active Browser tab changed before tool execution. ${advice}`,
  );
}

/** For what opens, closes or shows a tab: it would take away the page or field in which the user types. */
export async function awaitPause(run: BrowserRun): Promise<void> {
  const isQuiet = () => run.signal?.aborted || !isUserTyping(run.appId);
  if (await poll(isQuiet, Boolean, TURN_TIMEOUT_MS)) return;
  throw new Error('STALE_TAB_GENERATION: the user is typing in the browser. Try again later.');
}

/**
 * For a tool that leaves or closes the tab's page. `since` lets the user's own request, such as to close a tab,
 * cover what was typed before it.
 */
export function assertNoUserText({ appId, tabHandle }: Tab, since = 0): void {
  if (!hasUserText(appId, tabHandle, since)) return;
  throw new Error(
    'STALE_TAB_GENERATION: the user has typed in this page, and would lose it. Use browser_new_tab.',
  );
}

/** Throws unless the agent may, and can, work inside the tab's current page. */
export function assertUsable({ url, agentAllowlist, problem }: Tab): void {
  assertAllowedHost(url, agentAllowlist);
  const advice = 'reload it, or navigate elsewhere';
  if (problem?.kind === 'renderer-gone') throw new Error(`TAB_CRASHED: ${advice}`);
  if (problem?.kind === 'unresponsive') throw new Error(`TAB_UNRESPONSIVE: ${advice}`);
}

interface Access {
  run: BrowserRun;
  signal?: AbortSignal | undefined;
}

/** The tab keeps rendering meanwhile, even if the user looks at another app. */
export async function driveTab<T>(
  { appId, tabHandle, page, agentAllowlist }: Tab,
  { run, signal }: Access,
  work: (driver: PageDriver) => Promise<T>,
): Promise<T> {
  const gate = sendGateOf(run);
  // A page may have been kept from something after the last call had ended.
  await gate.assertNotRefused();
  const { release } = prepareBrowserWebBridgeTabForCapture(appId, tabHandle);
  const onAttachRecovery = () => void invalidateBrowserWebBridgeTab(appId, tabHandle);
  const current = () => {
    const tab = getBrowserWebBridgeTab(appId, tabHandle);
    if (!tab) throw new Error('TAB_CLOSED: the tab was closed during the action');
    return tab;
  };
  const authorize = () => {
    const { url } = current();
    assertAllowedHost(url, agentAllowlist);
    return url;
  };
  const beforeWrite: PageDriver['beforeWrite'] = async ({ text, press } = {}) => {
    if (text) await gate.assertMayEnter(current(), text);
    if (press) await gate.assertMayPress(current(), press);
    await poll(() => !isUserTyping(appId, tabHandle), Boolean, TURN_TIMEOUT_MS);
    noteAgentAction(appId, tabHandle, gate.guardOf(current(), { press }));
  };
  try {
    const result = await drivePage(page, { signal, onAttachRecovery }, (driver) =>
      work(withCheck({ ...driver, beforeWrite }, authorize)),
    );
    await gate.assertNotRefused();
    return result;
  } catch (error) {
    if (page.isDestroyed) throw new Error('TAB_CLOSED: the tab was closed during the action');
    await gate.assertNotRefused();
    throw error;
  } finally {
    release?.();
  }
}

/**
 * Repeats the check before each script: while an action waits, the tab may go to another site. The
 * script itself makes sure that it runs at the address that was checked.
 */
export const withCheck = (driver: PageDriver, authorize: () => string): PageDriver => ({
  ...driver,
  async run(script, options) {
    for (let moves = 0; ; moves++) {
      const host = URL.parse(authorize())?.host ?? '';
      const isElsewhere = `location.host !== ${JSON.stringify(host)} && location.protocol !== 'chrome-error:'`;
      try {
        return await driver.run(`if (${isElsewhere}) throw '${TAB_MOVED}';\n${script}`, options);
      } catch (error) {
        if (!messageOf(error).endsWith(TAB_MOVED) || moves === MAX_MOVES) throw error;
      }
      // The event that names the new address is on its way.
      await sleep(100);
    }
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
  run: Pick<BrowserRun, 'appId' | 'sessionId'>,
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
