// The browser of the Browser app's own chat: every operation acts on the run's tab, while the user sees it.
import { callSource } from '@kivostrell/desktop-runtime';
import type { BrowserOperations } from '@kivostrell/kivoagent';
import { messageOf } from '../../contracts/message-of.ts';
import { noteAgentAction } from '../browser-host/agent-tabs.ts';
import {
  getBrowserWebBridgeTab,
  navigateBrowserWebBridgeTab,
} from '../browser-host/tab-commands.ts';
import { withBrowserTabQueue } from '../page-debugger/tab-queue.ts';
import type { BrowserRun } from './browser-run.ts';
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
import {
  describePage,
  evaluate,
  readByScript,
  readPage,
  sendCommand,
  takeScreenshot,
} from './page-reading.ts';
import { confineDocument } from './page-scripts/confine.ts';
import { listImages, readConsole } from './page-scripts/read.ts';
import { type SiteRights, type SiteUse, siteRightsOf } from './site-rights.ts';
import { captureBrowserSnapshot, snapshotToKivoAgentResult } from './snapshot.ts';
import {
  assertNoUserText,
  assertUsable,
  audit,
  awaitTarget,
  driveTab,
  ensureBrowserOpen,
  requireRunTab,
  type Tab,
} from './tab-access.ts';

const SNAPSHOT_NODES = { compact: 350, full: 1200 };

type VisibleTabProvider = Pick<BrowserOperations, (typeof VISIBLE_TAB_OPERATIONS)[number]>;
type Work<T> = (driver: PageDriver, tab: Tab, rights: SiteRights) => Promise<T>;

interface Access {
  use: SiteUse;
  signal?: AbortSignal | undefined;
  /** The agent has written what runs, so the result may hold anything that it knows. */
  isComposed?: boolean;
}

export function createVisibleTabBrowserProvider(run: BrowserRun): VisibleTabProvider {
  const onTab = <T>(
    tool: string,
    { use, signal, isComposed }: Access,
    work: (tab: Tab, rights: SiteRights) => Promise<T>,
  ) =>
    withTabQueue(run, tool, signal, async (tab) => {
      assertUsable(tab);
      const rights = await siteRightsOf(run);
      await rights.assertAllowed(tab, tab.url, use);
      const result = await work(tab, rights);
      rights.noteRead(tab, isComposed ? undefined : result);
      return result;
    });

  const inPage = <T>(tool: string, access: Access, work: Work<T>) =>
    onTab(tool, access, (tab, rights) =>
      driveTab(tab, { run, ...access }, (driver) => work(driver, tab, rights)),
    );

  /** For what the agent has written, unless that only reads. */
  const inPageWithScript = <T>(tool: string, signal: AbortSignal | undefined, work: Work<T>) =>
    inPage(tool, { use: 'act', signal, isComposed: true }, async (driver, tab, rights) => {
      if (!rights.noteScript(tab)) await driver.run(callSource(confineDocument));
      await driver.beforeWrite();
      return work(driver, tab, rights);
    });

  async function runScript(tool: string, code: string, signal?: AbortSignal): Promise<string> {
    assertSafeExpression(code);
    const reading = { use: 'read', signal, isComposed: true } as const;
    const found = await inPage(tool, reading, (driver) => readByScript(driver, code));
    return found ?? inPageWithScript(tool, signal, (driver) => evaluate(driver, code));
  }

  /** An operation that answers JSON text. */
  const action =
    <Options>(
      tool: string,
      use: SiteUse,
      act: (driver: PageDriver, options: Options) => Promise<unknown>,
    ) =>
    ({ signal, ...options }: Options & { signal?: AbortSignal }) =>
      inPage(tool, { use, signal }, (driver) => act(driver, options as Options)).then(
        (result) => (typeof result === 'string' ? result : JSON.stringify(result)),
        answerPendingDialog,
      );

  const listConsole = action<Parameters<BrowserOperations['console']>[0]>(
    'browser_console',
    'read',
    (driver, { level = 'all', clear = false }) => driver.run(callSource(readConsole, level, clear)),
  );
  const waitInPage = action('browser_wait', 'read', actions.wait);

  return {
    navigate: (url) =>
      withTabQueue(run, 'browser_navigate', undefined, (tab) => navigate(run, tab, url)),
    snapshot: ({ compact = true } = {}) =>
      inPage('browser_snapshot', { use: 'read' }, async (driver) => {
        const maxNodes = SNAPSHOT_NODES[compact ? 'compact' : 'full'];
        return snapshotToKivoAgentResult(await captureBrowserSnapshot(driver, maxNodes));
      }),
    screenshot: (options) =>
      inPage('browser_screenshot', { use: 'read', isComposed: true }, (driver) =>
        checkAfter(driver, takeScreenshot(driver, options?.selector)),
      ),
    readPage: (options) =>
      inPage('browser_read_page', { use: 'read' }, (driver) => readPage(driver, options)),
    evaluate: (code) => runScript('browser_eval', code).catch(answerPendingDialog),
    click: action('browser_click', 'act', actions.click),
    fill: action('browser_fill', 'act', actions.fill),
    select: action('browser_select', 'act', actions.select),
    scroll: action('browser_scroll', 'read', actions.scroll),
    keyboard: action('browser_keyboard', 'act', actions.keyboard),
    extractData: action('browser_extract_data', 'read', actions.extract),
    async wait(options) {
      const { signal, expression = '' } = options;
      if (!expression) return waitInPage(options);
      assertSafeExpression(expression);
      const waiting = inPageWithScript('browser_wait', signal, (driver) =>
        actions.wait(driver, options),
      );
      return waiting.then(JSON.stringify, answerPendingDialog);
    },
    console: (options) =>
      options.expression
        ? runScript('browser_console', options.expression, options.signal).catch(
            answerPendingDialog,
          )
        : listConsole(options),
    getImages: () =>
      inPage('browser_get_images', { use: 'read' }, (driver) => driver.run(callSource(listImages))),
    cdp(method, params = {}) {
      const send: Work<object> = async (driver, tab, rights) => {
        assertSafeCdpCommand(method, params);
        if (method === 'Runtime.evaluate') assertSafeExpression(String(params.expression));
        if (method.startsWith('Input.')) await driver.beforeWrite();
        if (method === 'Page.navigate') {
          assertAllowedHost(String(params.url), tab.agentAllowlist);
          await prepareToLeave(run, tab, rights, String(params.url));
        }
        return checkAfter(driver, sendCommand(driver, method, params));
      };
      if (method === 'Runtime.evaluate') return inPageWithScript('browser_cdp', undefined, send);
      const use = method.startsWith('Input.') ? 'act' : 'read';
      return inPage('browser_cdp', { use }, send);
    },
    getPendingDialogs: () =>
      onTab('browser_dialog', { use: 'read' }, async ({ page }) => dialogsOf(page).pending),
    respondToDialog: (id, response) =>
      onTab('browser_dialog', { use: 'act' }, (tab, rights) => {
        noteAgentAction(tab.appId, tab.tabHandle, rights.guardOf(tab));
        return dialogsOf(tab.page).respond(id, response);
      }),
  };
}

/** For a result that no script of ours has brought: the page may have left for another site meanwhile. */
async function checkAfter<T>(driver: PageDriver, result: Promise<T>): Promise<T> {
  const value = await result;
  await driver.run('0');
  return value;
}

/** One call at a time per tab. It waits until the user leaves the tab to the agent. */
async function withTabQueue<T>(
  run: BrowserRun,
  tool: string,
  signal: AbortSignal | undefined,
  work: (tab: Tab) => Promise<T>,
): Promise<T> {
  let tab: Tab | undefined;
  try {
    await ensureBrowserOpen(run.appId);
    tab = requireRunTab(run);
    const { appId, tabHandle, page } = tab;
    const takeTurn = async () => {
      if (page.isDestroyed) {
        throw new Error('TAB_CLOSED: target Browser tab was closed before tool execution');
      }
      return work(await awaitTarget(run));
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

async function prepareToLeave(run: BrowserRun, tab: Tab, rights: SiteRights, url: string) {
  assertNoUserText(run, tab);
  await rights.assertMayOpen(tab, url);
  noteAgentAction(tab.appId, tab.tabHandle, rights.guardOf(tab, true));
}

async function navigate(run: BrowserRun, tab: Tab, url: string) {
  const { appId, tabHandle, page } = tab;
  assertWebUrl(url);
  assertAllowedHost(url, tab.agentAllowlist);
  const rights = await siteRightsOf(run);
  await prepareToLeave(run, tab, rights, url);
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
      if (hasEnded || load.hasCommitted) {
        const landed = getBrowserWebBridgeTab(appId, tabHandle) ?? tab;
        await rights.assertAllowed(landed, landed.url, 'read');
        rights.noteRead(landed, undefined);
        return describePage(driver);
      }
      throw new Error(`NAVIGATION_FAILED: the site did not answer within ${LOAD_TIMEOUT_MS} ms`);
    });
  try {
    return await driveTab(tab, { run, use: 'read' }, loadDocument);
  } catch (error) {
    if (!(error instanceof DialogOpenError)) throw error;
    return { title: page.title, url: page.url, pending_dialog: true as const };
  }
}
