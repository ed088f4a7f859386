// Owns the one marketplace view. It keeps what the shell last asked for, so that a load that ends
// later applies the latest bounds, theme and visibility, not those it started with.
import { setTimeout as sleep } from 'node:timers/promises';
import type { DesktopWindow } from '@kivostrell/desktop-runtime/interface';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import type { AppViewBounds, ShellOverlays } from '../../contracts/ipc/app-view.ts';
import { isWebAddress } from '../../contracts/marketplace/marketplace-url.ts';
import {
  MARKETPLACE_WCV_CLOSED_EVENT,
  type MarketplaceHostState,
} from '../../contracts/marketplace/web-bridge.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { scaleBoundsForZoom, scaleHolesForZoom } from '../app-views/zoom.ts';
import { getMainWindow } from '../core/main-window.ts';
import { pushToShell } from '../ipc/push.ts';
import type { Caller } from '../ipc/registry.ts';
import { loadConfig } from '../marketplace/config.ts';
import { isMarketPageAddress } from './addresses.ts';
import { MarketView } from './market-view.ts';

const MARKETPLACE_WCV_LOAD_ATTEMPTS = 3;
const MARKETPLACE_WCV_RETRY_DELAY_MS = 300;
/** Longer than the service's own time to answer. */
const MARKETPLACE_WCV_ATTEMPT_TIMEOUT_MS = 30_000;

interface Opening {
  baseUrl: string;
  cancel: AbortController;
  done: Promise<void>;
}

export class MarketplaceViewHost {
  #current: MarketView | undefined;
  #opening: Opening | undefined;
  #state: MarketplaceHostState = { isDark: false, locale: 'en' };
  #bounds: AppViewBounds = { x: 0, y: 0, width: 0, height: 0 };
  #isWanted = false;
  #overlays: ShellOverlays = { hasModal: false, holes: [] };

  get locale() {
    return this.#state.locale;
  }

  /** A loaded view at the service that is configured now. */
  get isActive(): boolean {
    return this.#current?.isReusable === true && this.#current.baseUrl === loadConfig().base_url;
  }

  /** Whether the caller is the view's top frame, showing the configured service's own page. */
  isMarketPage({ frameId }: Caller): boolean {
    const frame = this.#current?.page.frames.find(({ id }) => id === frameId);
    return frame?.isTop === true && isMarketPageAddress(loadConfig().base_url, frame.url);
  }

  /** The service decides what its page does, but only the user puts an app here or opens one. */
  requirePress(): void {
    if (!this.#current?.takePress()) throw new Error('CLICK_REQUIRED: press the button again');
  }

  /** Calls that arrive during a load share it. */
  async create(bounds: AppViewBounds, state: MarketplaceHostState) {
    if (!getMainWindow()) throw new Error('no parent window');
    this.#bounds = bounds;
    this.#isWanted = true;
    this.changeState(state);
    if (this.isActive && this.#reuse()) return { ok: true, reused: true } as const;

    const baseUrl = loadConfig().base_url;
    if (this.#opening?.baseUrl !== baseUrl) {
      this.destroy();
      if (!isWebAddress(baseUrl)) throw new Error('no marketplace service is set');
      const cancel = new AbortController();
      const done = this.#open(baseUrl, cancel.signal).finally(() => {
        if (this.#opening?.cancel === cancel) this.#opening = undefined;
      });
      this.#opening = { baseUrl, cancel, done };
    }
    await this.#opening?.done;
    return { ok: true } as const;
  }

  setBounds(bounds: AppViewBounds): boolean {
    this.#bounds = bounds;
    return this.#layOut();
  }

  setVisible(isVisible: boolean): boolean {
    this.#isWanted = isVisible;
    if (!isVisible) this.setOverlays({ hasModal: false, holes: [] });
    return this.#layOut();
  }

  /** Lets the shell's dialogs, menus and toasts show above the view. */
  setOverlays(overlays: ShellOverlays): void {
    if (overlays.hasModal !== this.#overlays.hasModal) {
      const window = getMainWindow();
      window?.setPageOnTop(overlays.hasModal);
      if (overlays.hasModal) window?.page.focus();
    }
    this.#overlays = overlays;
    this.#layOut();
  }

  changeState(change: Partial<MarketplaceHostState>): boolean {
    const before = this.#state;
    this.#state = { ...before, ...change };
    const current = this.#current;
    if (!current || current.page.isDestroyed) return false;
    current.syncHostState();
    const { isDark, locale } = this.#state;
    if (isDark !== before.isDark || locale !== before.locale) current.scheduleStateReload();
    return true;
  }

  /** Also makes the shell leave the marketplace, if it is showing it. */
  close(): void {
    if (!this.#current) return;
    pushToShell(MARKETPLACE_WCV_CLOSED_EVENT, undefined);
    this.destroy();
  }

  destroy(): void {
    this.#opening?.cancel.abort(new Error('marketplace view was closed'));
    this.#opening = undefined;
    this.#current?.view.destroy();
    this.#current = undefined;
  }

  #reuse(): boolean {
    try {
      // The shell's window may have been made anew since.
      if (this.#current) attach(this.#current, getMainWindow());
      return this.#layOut();
    } catch (error) {
      console.warn('[marketplace-wcv] reuse failed, recreating:', messageOf(error));
      return false;
    }
  }

  async #open(baseUrl: string, signal: AbortSignal): Promise<void> {
    for (let attempt = 1; ; attempt++) {
      const failure = await this.#tryLoad(baseUrl);
      signal.throwIfAborted();
      if (!failure) {
        if (attempt > 1) console.log(`[marketplace-wcv] loaded after ${attempt} attempts`);
        break;
      }
      const count = `${attempt}/${MARKETPLACE_WCV_LOAD_ATTEMPTS}`;
      console.warn(`[marketplace-wcv] load attempt ${count} failed: ${failure}`);
      this.#current?.view.destroy();
      this.#current = undefined;
      if (attempt === MARKETPLACE_WCV_LOAD_ATTEMPTS) throw new Error(failure);
      await sleep(MARKETPLACE_WCV_RETRY_DELAY_MS * attempt);
      signal.throwIfAborted();
    }
    try {
      this.#current?.page.on('crashed', () => this.close());
      this.#current?.syncHostState();
      this.#layOut();
    } catch (error) {
      this.destroy();
      throw new Error(`show failed: ${messageOf(error)}`);
    }
  }

  /** Resolves with the reason if the load failed and may be retried. */
  async #tryLoad(baseUrl: string): Promise<string | undefined> {
    const market = new MarketView(baseUrl, () => this.#state);
    this.#current = market;
    try {
      this.#layOut();
      attach(market, getMainWindow());
    } catch (error) {
      this.destroy();
      throw new Error(`attach failed: ${messageOf(error)}`);
    }
    // A page that gets no answer from the browser must not show "Loading" for good.
    return withTimeout(market.load(), MARKETPLACE_WCV_ATTEMPT_TIMEOUT_MS, 'load').then(
      () => undefined,
      (error) => `loadURL failed: ${messageOf(error)}`,
    );
  }

  /** False without a view. The view stays hidden until its page has loaded. */
  #layOut(): boolean {
    if (!this.#current || this.#current.page.isDestroyed) return false;
    const { view, isLoaded } = this.#current;
    const zoom = getMainWindow()?.page.zoomFactor || 1;
    view.setBounds(scaleBoundsForZoom(this.#bounds, zoom));
    view.setHoles(scaleHolesForZoom(this.#overlays.holes, zoom));
    view.setVisible(this.#isWanted && isLoaded);
    return true;
  }
}

function attach({ view }: MarketView, window: DesktopWindow | undefined): void {
  if (!window) throw new Error('no parent window');
  if (view.window !== window) window.addView(view);
}
