// The browser of the Browser app's own chat: every operation acts on the tab that the user sees.
import { callSource } from '@kivostrell/desktop-runtime';
import type { BrowserOperations } from '@kivostrell/kivoagent';
import { messageOf } from '../../contracts/message-of.ts';
import {
  getBrowserWebBridgeActiveTab,
  navigateBrowserWebBridgeTab,
} from '../browser-host/tab-commands.ts';
import { withBrowserTabQueue } from '../page-debugger/tab-queue.ts';
import { answerPendingDialog, DialogOpenError, dialogsOf } from './dialog-watcher.ts';
import {
  assertAllowedHost,
  assertSafeCdpCommand,
  assertSafeExpression,
  assertWebUrl,
} from './guards.ts';
import type { VISIBLE_TAB_OPERATIONS } from './operations.ts';
import * as actions from './page-actions.ts';
import type { PageDriver } from './page-driver.ts';
import { assertLoaded, followLoad, LOAD_TIMEOUT_MS, waitForLoad } from './page-load.ts';
import { describePage, evaluate, readPage, sendCommand, takeScreenshot } from './page-reading.ts';
import { listImages, readConsole } from './page-scripts/read.ts';
import { captureBrowserSnapshot, snapshotToKivoAgentResult } from './snapshot.ts';
import {
  assertUsable,
  audit,
  type BrowserRun,
  driveTab,
  ensureBrowserOpen,
  requireActiveTab,
  type Tab,
} from './tab-access.ts';

const SNAPSHOT_NODES = { compact: 350, full: 1200 };

type VisibleTabProvider = Pick<BrowserOperations, (typeof VISIBLE_TAB_OPERATIONS)[number]>;
type Work<T> = (driver: PageDriver, tab: Tab) => Promise<T>;

export function createVisibleTabBrowserProvider(run: BrowserRun): VisibleTabProvider {
  const onTab = <T>(tool: string, work: (tab: Tab) => Promise<T>, signal?: AbortSignal) =>
    withTabQueue(run, tool, signal, (tab) => {
      assertUsable(tab);
      return work(tab);
    });

  const inPage = <T>(tool: string, work: Work<T>, signal?: AbortSignal) =>
    onTab(tool, (tab) => driveTab(tab, signal, (driver) => work(driver, tab)), signal);

  /** An operation that answers JSON text. */
  const action =
    <Options>(tool: string, act: (driver: PageDriver, options: Options) => Promise<unknown>) =>
    ({ signal, ...options }: Options & { signal?: AbortSignal }) =>
      inPage(tool, (driver) => act(driver, options as Options), signal).then(
        (result) => (typeof result === 'string' ? result : JSON.stringify(result)),
        answerPendingDialog,
      );

  return {
    navigate: (url) =>
      withTabQueue(run, 'browser_navigate', undefined, (tab) => navigate(tab, url)),
    snapshot: ({ compact = true } = {}) =>
      inPage('browser_snapshot', async (driver) => {
        const maxNodes = SNAPSHOT_NODES[compact ? 'compact' : 'full'];
        return snapshotToKivoAgentResult(await captureBrowserSnapshot(driver, maxNodes));
      }),
    screenshot: (options) =>
      inPage('browser_screenshot', (driver) => takeScreenshot(driver, options?.selector)),
    readPage: (options) => inPage('browser_read_page', (driver) => readPage(driver, options)),
    evaluate: (code) =>
      inPage('browser_eval', (driver) => evaluateGuarded(driver, code)).catch(answerPendingDialog),
    click: action('browser_click', actions.click),
    fill: action('browser_fill', actions.fill),
    select: action('browser_select', actions.select),
    scroll: action('browser_scroll', actions.scroll),
    keyboard: action('browser_keyboard', actions.keyboard),
    extractData: action('browser_extract_data', actions.extract),
    wait: action('browser_wait', (driver, options) => {
      assertSafeExpression(options.expression ?? '');
      return actions.wait(driver, options);
    }),
    console: action('browser_console', (driver, { expression, level = 'all', clear = false }) =>
      expression
        ? evaluateGuarded(driver, expression)
        : driver.run(callSource(readConsole, level, clear)),
    ),
    getImages: () => inPage('browser_get_images', (driver) => driver.run(callSource(listImages))),
    cdp: (method, params = {}) =>
      inPage('browser_cdp', (driver, tab) => {
        assertSafeCdpCommand(method, params);
        if (method === 'Runtime.evaluate') assertSafeExpression(String(params.expression));
        if (method === 'Page.navigate') assertAllowedHost(String(params.url), tab.agentAllowlist);
        return sendCommand(driver, method, params);
      }),
    getPendingDialogs: () => onTab('browser_dialog', async ({ page }) => dialogsOf(page).pending),
    respondToDialog: (id, response) =>
      onTab('browser_dialog', ({ page }) => dialogsOf(page).respond(id, response)),
  };
}

/** One call at a time per tab. The tab must still be the active one when its turn comes. */
async function withTabQueue<T>(
  run: BrowserRun,
  tool: string,
  signal: AbortSignal | undefined,
  work: (tab: Tab) => Promise<T>,
): Promise<T> {
  let tab: Tab | undefined;
  try {
    await ensureBrowserOpen(run.appId);
    tab = requireActiveTab(run.appId);
    const { appId, tabHandle, page } = tab;
    const takeTurn = () => {
      if (page.isDestroyed) {
        throw new Error('TAB_CLOSED: target Browser tab was closed before tool execution');
      }
      const current = getBrowserWebBridgeActiveTab(appId);
      if (current?.tabHandle === tabHandle) return work(current);
      throw new Error('STALE_TAB_GENERATION: active Browser tab changed before tool execution');
    };
    // Not the queue of the artifact tasks: `browser_wait` may be waiting for one of them.
    const result = await withBrowserTabQueue(`${appId}:${tabHandle}`, takeTurn, { signal });
    audit(run, tool, tab);
    return result;
  } catch (error) {
    audit(run, tool, tab, messageOf(error));
    throw error;
  }
}

function evaluateGuarded(driver: PageDriver, code: string): Promise<string> {
  assertSafeExpression(code);
  return evaluate(driver, code);
}

async function navigate(tab: Tab, url: string) {
  const { appId, tabHandle, page } = tab;
  assertWebUrl(url);
  assertAllowedHost(url, tab.agentAllowlist);
  await dialogsOf(page).dismiss();
  const loadDocument = (driver: PageDriver) =>
    followLoad(page, async (load) => {
      if (!(await navigateBrowserWebBridgeTab(appId, tabHandle, url))) {
        throw new Error('NAVIGATION_FAILED: visible tab navigation was not accepted');
      }
      const hasEnded = await waitForLoad(page, () => load.isDomReady);
      assertLoaded(page, load);
      if (hasEnded && !load.hasNavigated && page.url !== new URL(url).href) {
        const reasons = 'the address is a download, has no content, or was stopped';
        throw new Error(`NAVIGATION_FAILED: no page was opened: ${reasons}`);
      }
      if (hasEnded || load.hasCommitted) return describePage(driver);
      throw new Error(`NAVIGATION_FAILED: the site did not answer within ${LOAD_TIMEOUT_MS} ms`);
    });
  try {
    return await driveTab(tab, undefined, loadDocument);
  } catch (error) {
    if (!(error instanceof DialogOpenError)) throw error;
    return { title: page.title, url: page.url, pending_dialog: true as const };
  }
}
