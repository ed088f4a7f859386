// The browser of every other run: a hidden page whose session shares nothing with the user's. Each chat has its own.
import { randomUUID } from 'node:crypto';
import type { Cookie, Page } from '@kivostrell/desktop-runtime/interface';
import type { BrowserCookie, BrowserOperations } from '@kivostrell/kivoagent';
import { messageOf } from '../../contracts/message-of.ts';
import { applyBrowserProfileRuntime } from '../browser-host/profile.ts';
import { redactBrowserUrlForOutput } from '../browser-host/redact-url.ts';
import { confineToWeb } from '../browser-host/web-page.ts';
import { getDesktop } from '../core/desktop.ts';
import { withBrowserTabQueue } from '../page-debugger/tab-queue.ts';
import { answerPendingDialog, DialogOpenError, dialogsOf } from './dialog-watcher.ts';
import { assertSafeCdpCommand, assertWebUrl } from './guards.ts';
import type { PRIVATE_OPERATIONS } from './operations.ts';
import { drivePage, type PageDriver } from './page-driver.ts';
import { assertLoaded, followLoad, waitForLoad } from './page-load.ts';
import {
  describePage,
  evaluate,
  readByScript,
  readPage,
  sendCommand,
  takeScreenshot,
} from './page-reading.ts';

/** In memory only. It has no handler for our schemes, for downloads or for permissions. */
const PARTITION = 'agent-private-browser';
const NAVIGATION_TIMEOUT_MS = 30_000;
/** Long enough for the user to answer a question of the agent. */
const IDLE_MS = 10 * 60_000;

const openPages = new Set<Page>();

type PrivateProvider = Pick<BrowserOperations, (typeof PRIVATE_OPERATIONS)[number]>;

export function createWcvBrowserProvider(): PrivateProvider {
  const session = getDesktop().session(PARTITION);
  applyBrowserProfileRuntime(session);
  const queue = randomUUID();
  let current: Page | undefined;
  let idleTimer: NodeJS.Timeout | undefined;
  let latestNavigation: object | undefined;

  /**
   * A hidden page runs at full speed, so a busy site would use the processor until the desktop quits.
   * The last page becomes a blank one, which keeps the session's cookies.
   */
  async function leavePage(): Promise<void> {
    if (!current || current.isDestroyed) return;
    await dialogsOf(current).dismiss();
    if (openPages.size > 1) await current.destroy();
    else await current.load('about:blank');
  }

  function getPage(): Page {
    clearTimeout(idleTimer);
    idleTimer = setTimeout(() => leavePage().catch(() => {}), IDLE_MS).unref();
    if (current && !current.isDestroyed) return current;
    const page = getDesktop().createHiddenPage({ session, hasOwnProcess: true });
    confineToWeb(page);
    page.setMuted(true);
    page.once('crashed', () => page.destroy());
    openPages.add(page);
    page.once('destroyed', () => openPages.delete(page));
    // Watched for good, so that a dialog waits for the agent between its calls too.
    page.holdDialogs();
    dialogsOf(page)
      .watch()
      .catch((error) => console.warn('[browser-provider] dialog interception unavailable:', error));
    current = page;
    return page;
  }

  async function inPage<T>(work: (driver: PageDriver) => Promise<T>): Promise<T> {
    const page = getPage();
    try {
      return await drivePage(page, {}, work);
    } catch (error) {
      // Nobody can close a hung hidden page by hand. The next call gets a new one.
      if (messageOf(error).startsWith('TIMEOUT')) page.destroy();
      throw error;
    }
  }

  return {
    async navigate(url, waitFor) {
      assertWebUrl(url);
      console.info('[browser-provider] navigate', redactBrowserUrlForOutput(url));
      const navigation = {};
      latestNavigation = navigation;
      const isSuperseded = () => latestNavigation !== navigation;
      return withBrowserTabQueue(queue, async () => {
        const page = getPage();
        await dialogsOf(page).dismiss();
        try {
          return await inPage((driver) => load(driver, url, waitFor, isSuperseded));
        } catch (error) {
          if (!(error instanceof DialogOpenError)) throw error;
          return { title: page.title, url: page.url, pending_dialog: true };
        }
      });
    },
    screenshot: (options) => inPage((driver) => takeScreenshot(driver, options?.selector)),
    readPage: (options) => inPage((driver) => readPage(driver, options)),
    evaluate: (code) => inPage((driver) => evaluate(driver, code)).catch(answerPendingDialog),
    readByScript: (code) => inPage((driver) => readByScript(driver, code)),
    async cdp(method, params = {}) {
      assertSafeCdpCommand(method, params);
      return inPage((driver) => sendCommand(driver, method, params));
    },
    async getCookies({ url, name } = {}) {
      const cookies = await session.cookies.get(url || undefined);
      return cookies.filter((cookie) => !name || cookie.name === name).map(mapStoreCookie);
    },
    async setCookie({ url, name, value, domain, path = '/', httpOnly, secure, expirationDate }) {
      assertWebUrl(url);
      const place = { domain: domain ?? new URL(url).hostname, path };
      const flags = { isHttpOnly: httpOnly, isSecure: secure, expires: expirationDate };
      await session.cookies.set({ name, value, ...place, ...flags });
    },
    deleteCookie: ({ url, name }) => session.cookies.remove(name, url),
    getPendingDialogs: async () => (current ? dialogsOf(current).pending : []),
    respondToDialog: (id, response) => dialogsOf(getPage()).respond(id, response),
  };
}

/** Of several navigations the newest wins: a running one is stopped, a waiting one never loads. */
function load(
  driver: PageDriver,
  url: string,
  waitFor: string | undefined,
  isSuperseded: () => boolean,
) {
  const { page } = driver;
  return followLoad(page, async (progress) => {
    let rejection: string | undefined;
    if (!isSuperseded()) {
      page.load(url).catch((error) => {
        rejection = messageOf(error);
      });
    }
    const isEnough = () =>
      isSuperseded() || (waitFor === 'domcontentloaded' && progress.isDomReady);
    const hasEnded = await waitForLoad(page, isEnough, NAVIGATION_TIMEOUT_MS);
    if (isSuperseded() || !hasEnded) page.stop();
    if (isSuperseded()) throw new Error('NAVIGATION_ABORTED: superseded-by-next-navigation');
    // The previous document may hang, and would block the next navigation too.
    if (!hasEnded && !progress.hasCommitted) page.destroy();
    if (!hasEnded)
      throw new Error(`NAVIGATION_TIMEOUT: the load exceeded ${NAVIGATION_TIMEOUT_MS} ms`);
    assertLoaded(page, progress);
    if (rejection) throw new Error(`NAVIGATION_FAILED: ${rejection}`);
    return describePage(driver);
  });
}

function mapStoreCookie(cookie: Cookie): BrowserCookie {
  const { name, value, domain, path, isHttpOnly, isSecure, expires } = cookie;
  return {
    name,
    value,
    domain,
    path,
    httpOnly: isHttpOnly,
    secure: isSecure,
    expirationDate: expires,
  };
}
