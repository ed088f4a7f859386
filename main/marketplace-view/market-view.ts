// One embedded view at one marketplace service: its load, and its theme and language.
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page, View } from '@kivostrell/desktop-runtime/interface';
import { isWebAddress } from '../../contracts/marketplace/marketplace-url.ts';
import {
  type MarketplaceHostState,
  marketplaceBackground,
} from '../../contracts/marketplace/web-bridge.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { getDesktop } from '../core/desktop.ts';
import { acquireDebugger } from '../page-debugger/attachment.ts';
import { buildMarketplaceUrl, isMarketPageAddress } from './addresses.ts';
import { buildHostStateScript, buildMarketplaceBridge, HOST_NOTICES } from './page-bridge.ts';
import { attachAuthVerifyCapture } from './token-capture.ts';

const LOAD_TIMEOUT_MS = 15_000;
/** A failed load may still be followed by a usable page. */
const FAILED_LOAD_GRACE_MS = 250;
const STATE_RELOAD_DELAY_MS = 180;
/** As long as browsers let a page act for a click. */
const PRESS_LASTS_MS = 5_000;

export class MarketView {
  readonly baseUrl: string;
  readonly view: View;
  readonly page: Page;
  #isLoaded = false;
  /** The HTTP status of the latest document. */
  #status = 0;
  /** An error page has replaced the marketplace's, for example after a reload. */
  #showsError = false;
  #reloadTimer: NodeJS.Timeout | undefined;
  #pressedAt = Number.NEGATIVE_INFINITY;
  readonly #readState: () => MarketplaceHostState;

  constructor(baseUrl: string, readState: () => MarketplaceHostState) {
    this.baseUrl = baseUrl;
    this.#readState = readState;
    this.view = getDesktop().createView({
      bridges: [buildMarketplaceBridge(baseUrl)],
      background: marketplaceBackground(readState().isDark),
      reportsNetwork: true,
    });
    this.view.setVisible(false);
    this.page = this.view.page;
    this.page.on('response', ({ isOfTopFrame, resourceType, status }) => {
      if (isOfTopFrame && resourceType === 'Document') this.#status = status;
    });
    this.page.on('dom-ready', () => {
      this.#showsError = this.#status >= 400;
      if (this.isLoaded) this.syncHostState();
    });
    this.page.on('load-failed', ({ isTopFrame, code }) => {
      if (isTopFrame && code !== 'ERR_ABORTED') this.#showsError = true;
    });
    const notePress = () => {
      this.#pressedAt = performance.now();
    };
    this.page.on('pointer-down', notePress);
    this.page.on('key', ({ key }) => /^(?:Enter| )$/.test(key) && notePress());
    this.page.on('destroyed', () => clearTimeout(this.#reloadTimer));
    this.page.handlePopup(({ url }) => this.#openInSystemBrowser(url));
    this.page.decideNavigation((url) => {
      if (isMarketPageAddress(baseUrl, url)) return true;
      this.#openInSystemBrowser(url);
      return false;
    });
  }

  get isLoaded(): boolean {
    return this.#isLoaded && !this.page.isDestroyed;
  }

  /** Whether the next visit can show this view again. */
  get isReusable(): boolean {
    return this.isLoaded && !this.#showsError;
  }

  /** Whether the user has just pressed something in the page. Each press counts once. */
  takePress(): boolean {
    const isRecent = performance.now() - this.#pressedAt < PRESS_LASTS_MS;
    this.#pressedAt = Number.NEGATIVE_INFINITY;
    return isRecent;
  }

  /** Rejects unless the service has answered with a page. */
  async load(): Promise<void> {
    const { page } = this;
    await acquireDebugger(page);
    attachAuthVerifyCapture(page, this.baseUrl);
    await page.debugger.send('Network.enable');
    // Before the load, so that the first paint has the shell's colors and language.
    this.#emulate();

    let status = 0;
    let isDomReady = false;
    const stopListening = page.on('response', (response) => {
      if (response.isOfTopFrame && response.resourceType === 'Document') status ||= response.status;
    });
    // The browser's own error page has a DOM too.
    page.on('dom-ready', () => {
      isDomReady ||= status > 0;
    });
    const timer = setTimeout(() => page.stop(), LOAD_TIMEOUT_MS);
    try {
      await page.load(buildMarketplaceUrl(this.baseUrl, this.#readState()));
    } catch (error) {
      await sleep(FAILED_LOAD_GRACE_MS);
      if (status < 400 && !isDomReady) throw error;
      console.warn(
        `[marketplace-wcv] loadURL rejected after page became usable: ${messageOf(error)}`,
      );
    } finally {
      clearTimeout(timer);
      stopListening();
    }
    if (status >= 400) throw new Error(`HTTP ${status}`);
    this.#isLoaded = true;
  }

  syncHostState(): void {
    const { page } = this;
    if (page.isDestroyed) return;
    const state = this.#readState();
    this.view.setBackground(marketplaceBackground(state.isDark));
    if (!isMarketPageAddress(this.baseUrl, page.url)) return;
    this.#emulate();
    page.send(HOST_NOTICES.init, state);
    page.send(HOST_NOTICES.theme, { isDark: state.isDark });
    page.send(HOST_NOTICES.locale, state.locale);
    page
      .run(buildHostStateScript(state), { asUser: true })
      .catch((error) =>
        console.warn('[marketplace-wcv] host state injection failed:', messageOf(error)),
      );
  }

  /** A page reads the browser's language only once, so it is reloaded unless it follows live. */
  scheduleStateReload(): void {
    clearTimeout(this.#reloadTimer);
    const reload = async () => {
      const followsLive = await this.page
        .run('window.__kivostrellMarketplaceHostSyncReady === true', { asUser: true })
        .catch(() => false);
      if (followsLive || !this.isLoaded) return;
      await this.page.load(buildMarketplaceUrl(this.baseUrl, this.#readState()));
    };
    const warn = (error: unknown) =>
      console.warn('[marketplace-wcv] host state reload failed:', messageOf(error));
    this.#reloadTimer = setTimeout(() => reload().catch(warn), STATE_RELOAD_DELAY_MS);
  }

  /** For this view only. A command that a navigation loses is sent again at the next sync. */
  #emulate(): void {
    const { isDark, locale } = this.#readState();
    const send = (method: string, params: object) =>
      this.page.debugger.send(method, params).catch(() => {});
    send('Emulation.setEmulatedMedia', {
      features: [{ name: 'prefers-color-scheme', value: isDark ? 'dark' : 'light' }],
    });
    send('Emulation.setUserAgentOverride', {
      userAgent: this.page.session.userAgent,
      acceptLanguage: locale === 'zh' ? 'zh-CN,zh' : 'en-US,en',
    });
  }

  /** Not from a hidden view: the user cannot have clicked there. */
  #openInSystemBrowser(url: string): void {
    if (!this.view.isVisible || !isWebAddress(url)) return;
    getDesktop()
      .openExternal(url)
      .catch((error) => console.warn('[marketplace-wcv] a link did not open:', messageOf(error)));
  }
}
