// The tabs of one browser-style app. The app's own page, the shell page, draws the tab strip and
// leaves an area free; the active tab's view lies over that area and follows the app's view.
import { isDeepStrictEqual } from 'node:util';
import type {
  Page,
  PopupRequest,
  Remove,
  Session,
  View,
} from '@kivostrell/desktop-runtime/interface';
import type { BrowserTabEvent, TabChange } from '../../contracts/browser/tabs.ts';
import { chooseLocale } from '../../contracts/texts/choose-locale.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { openOutside } from '../app-views/page/page-events.ts';
import type { AppViewEntry } from '../app-views/view-entry.ts';
import { getDesktop } from '../core/desktop.ts';
import { buildPageMenu } from './context-menu.ts';
import { mayLeave } from './leaving.ts';
import { placeInShell, placePopup } from './placement.ts';
import { SignInPopup } from './popup.ts';
import { redactBrowserUrlForOutput } from './redact-url.ts';
import { buildShortcuts } from './shortcuts.ts';
import { BrowserTab, type TabOwner } from './tab.ts';
import { findNavigationRefusal, shouldPreserveOpenerPopup } from './url-rules.ts';
import { confineToWeb, WEB_PAGE_OPTIONS } from './web-page.ts';

const TAB_OPTIONS = { ...WEB_PAGE_OPTIONS, hasOwnProcess: true };

interface GroupConfig {
  partitionId: string;
  /** Taken by the first tab that has no URL of its own. */
  defaultUrl: string | undefined;
  agentAllowlist: unknown;
}

export class TabGroup implements TabOwner {
  readonly shell: AppViewEntry;
  readonly config: GroupConfig;
  /** In creation order. */
  readonly tabs = new Map<unknown, BrowserTab>();
  activeTab: BrowserTab | undefined;
  /** When the user last typed in the app's own page, such as an address. */
  shellTypedAt: number | undefined;
  readonly #stopWatching: Remove;
  readonly #shortcuts = buildShortcuts((command) => this.#forwardShortcut(command));
  #hasUsedDefaultUrl = false;
  /** The views that the user sees, the lowest first. */
  #shown: View[] = [];
  /** The keyboard goes to the active tab as soon as that is shown, unless the user does more before. */
  #isFocusDue = false;

  constructor(shell: AppViewEntry, config: GroupConfig) {
    this.shell = shell;
    this.config = config;
    shell.page.setShortcuts(this.#shortcuts);
    const removals = [
      shell.page.on('key', ({ type }) => {
        this.shellTypedAt = performance.now();
        if (type === 'keyDown') this.#isFocusDue = false;
      }),
      shell.page.on('pointer-down', () => {
        this.#isFocusDue = false;
      }),
    ];
    this.#stopWatching = () => {
      for (const remove of removals) remove();
    };
  }

  get session(): Session {
    return this.shell.page.session;
  }

  /** The new tab is active. */
  createTab(view = getDesktop().createView({ ...TAB_OPTIONS, session: this.session })): BrowserTab {
    const tab = new BrowserTab(view, this);
    this.tabs.set(tab.id, tab);
    this.#equip(tab, tab.view);
    tab.page.on('close-requested', () => this.closeTab(tab));
    tab.page.once('destroyed', () => this.closeTab(tab));
    this.activeTab = tab;
    this.layOut();
    return tab;
  }

  /** For a tab that the shell page did not ask for itself. */
  createAnnouncedTab(url: string | undefined, view?: View): BrowserTab {
    const tab = this.createTab(view);
    const shownUrl = url ? redactBrowserUrlForOutput(url) : 'about:blank';
    tab.report({ kind: 'tab-created', url: shownUrl, title: 'New Tab', active: true });
    return tab;
  }

  takeDefaultUrl(): string | undefined {
    const url = this.#hasUsedDefaultUrl ? undefined : this.config.defaultUrl;
    this.#hasUsedDefaultUrl = true;
    return url;
  }

  activate(tab: BrowserTab): void {
    if (tab === this.activeTab) return;
    // A tab that closed before it was shown passes its claim to the keyboard on.
    if (this.activeTab) this.#isFocusDue = false;
    this.activeTab = tab;
    tab.report({ kind: 'tab-activated' });
    this.layOut();
  }

  /** Only for the user's own actions: the agent must not take the keyboard. */
  focusActiveTab({ waitsForPage = false } = {}): void {
    const top = this.#shown.at(-1);
    top?.page.focus();
    this.#isFocusDue = waitsForPage && !top;
  }

  takeFocus(): void {
    (this.#shown.at(-1) ?? this.shell).page.focus();
  }

  closeTab(tab: BrowserTab): void {
    if (!this.tabs.delete(tab.id)) return;
    tab.wishes.end();
    for (const popup of tab.popups) popup.close('source-tab-closed');
    tab.report({ kind: 'tab-closed' });
    if (tab === this.activeTab) {
      const successor = this.tabs.get(tab.opener?.id) ?? this.tabs.values().next().value;
      this.activeTab = undefined;
      if (successor) this.activate(successor);
      else this.layOut();
    }
    tab.view.destroy();
  }

  dispose(): void {
    this.activeTab = undefined;
    for (const tab of this.tabs.values()) this.closeTab(tab);
    this.shell.page.setShortcuts([]);
    this.#stopWatching();
  }

  report(tab: BrowserTab, change: TabChange): void {
    const { appId, page } = this.shell;
    const event: BrowserTabEvent = {
      appId,
      tabId: tab.id,
      ...change,
      tabGeneration: tab.generation,
    };
    page.send('kivo:browser-tab-event', event);
  }

  /** Brings all views in line with the app's view. Call it after any change to either. */
  layOut(): void {
    const hadFocus = this.#shown.some(({ page }) => page.hasFocus);
    const previous = this.#shown;
    this.#shown = this.#placeActiveTab();
    const { window, holes, page: shellPage } = this.shell.view;
    for (const view of previous) {
      if (!this.#shown.includes(view)) view.window?.removeView(view);
    }
    let below = this.shell.view;
    for (const view of this.#shown) {
      view.setHoles(holes);
      if (view.page.zoomFactor !== shellPage.zoomFactor) {
        view.page.setZoomFactor(shellPage.zoomFactor).catch(() => {});
      }
      if (window && window.views.indexOf(view) < window.views.indexOf(below)) window.addView(view);
      below = view;
    }

    const top = this.#shown.at(-1);
    // The keyboard would otherwise fall to the desktop's page, where Ctrl+W closes the window.
    const mustHandOver = hadFocus && top !== previous.at(-1) && window !== undefined;
    const isDue = top !== undefined && this.#isFocusDue && (hadFocus || shellPage.hasFocus);
    if (mustHandOver || isDue) (top?.page ?? shellPage).focus();
    if (top) this.#isFocusDue = false;
  }

  /** Sizes the active tab and its popups, and returns those that are to be shown. */
  #placeActiveTab(): View[] {
    const { view: shellView, page } = this.shell;
    const tab = this.activeTab;
    const bounds = tab?.bounds && placeInShell(tab.bounds, shellView.bounds, page.zoomFactor);
    if (!tab || !bounds || tab.page.isDestroyed) return [];
    if (!isDeepStrictEqual(bounds, tab.view.bounds)) {
      if (tab.view.bounds.width > 0) tab.generation++;
      tab.view.setBounds(bounds);
    }
    if (!shellView.window || !shellView.isVisible || tab.isBlank || tab.problem) return [];
    const popups = [...tab.popups].map(({ view }) => view);
    for (const popup of popups) popup.setBounds(placePopup(bounds));
    return [tab.view, ...popups];
  }

  /** Sets up the page of a tab, or of one of its popups. */
  #equip(tab: BrowserTab, view: View): void {
    const { page } = view;
    confineToWeb(page, (url, method) => {
      if (tab.lastActor !== 'agent' || !tab.agentGuard) return true;
      return this.#askGuard(tab, tab.agentGuard.navigation(url, method));
    });
    tab.watchInput(page);
    page.setShortcuts(this.#shortcuts);
    page.handlePopup((request) => this.#openWindow(tab, request));
    page.on('program-link', ({ url, isByUser }) => {
      if (isByUser) openOutside(this.shell.appId, url, 'link');
    });
    page.on('context-menu', (request) => {
      const { locale } = getAppViewManager()?.contexts.get(this.shell.appId) ?? {};
      const openTab = (url: string) => this.#openTab(tab, url).navigate(url);
      const leave = async (act: () => void) => {
        if (page !== tab.page || (await mayLeave(this, tab))) act();
      };
      const menu = buildPageMenu(page, request, chooseLocale(null, [locale]), { openTab, leave });
      view.window?.popUpMenu(menu);
    });
  }

  async #askGuard(tab: BrowserTab, decision: boolean | Promise<boolean>): Promise<boolean> {
    const isAllowed = await decision;
    // A tab that was opened for this address would stay empty.
    if (!isAllowed && tab.opener && tab.isBlank) this.closeTab(tab);
    return isAllowed;
  }

  #openWindow(tab: BrowserTab, request: PopupRequest): void {
    const { url, isByUser } = request;
    // A page may open an empty window first, and name its address later.
    const isBlank = url === 'about:blank';
    if (!isBlank && findNavigationRefusal(url)) return;
    if (!isByUser) {
      if (!isBlank) void this.#askToOpen(tab, url);
    } else if (shouldPreserveOpenerPopup(url)) this.#openPopup(tab, request);
    // A new request for the address would lack a form's data, and use up a one-time link.
    else this.#openTab(tab, url, request.open({ ...TAB_OPTIONS, keepsOpener: isBlank }));
  }

  async #askToOpen(tab: BrowserTab, url: string): Promise<void> {
    if (await tab.wishes.allowsTab()) await this.#openTab(tab, url).navigate(url);
  }

  #openPopup(tab: BrowserTab, request: PopupRequest): void {
    const { view } = new SignInPopup(tab, request);
    this.#equip(tab, view);
    // The popup's element does not exist yet, so it cannot take the focus now.
    view.page.once('navigated', () => tab.page.hasFocus && view.page.focus());
    view.page.once('destroyed', () => this.layOut());
    this.layOut();
  }

  #openTab(opener: BrowserTab, url: string, view?: View): BrowserTab {
    const hadFocus = opener.page.hasFocus;
    const tab = this.createAnnouncedTab(url, view);
    tab.opener = opener;
    tab.lastActor = opener.lastActor;
    tab.agentGuard = opener.agentGuard;
    this.#isFocusDue = hadFocus;
    return tab;
  }

  #forwardShortcut(command: string): void {
    const tab = this.activeTab;
    const topPopup = tab && [...tab.popups].at(-1);
    if (command === 'close-tab' && topPopup) {
      topPopup.close();
      return;
    }
    if (command === 'focus-address' || command === 'new-tab') {
      this.#isFocusDue = false;
      // Focusing the page again would take the caret from its address field.
      if (!this.shell.page.hasFocus) this.shell.page.focus();
    }
    tab?.report({ kind: 'shortcut', command });
  }

  /** As the key for it does in a tab's page. */
  requestCloseTab(): void {
    this.#forwardShortcut('close-tab');
  }

  findTabOf(page: Page | undefined): BrowserTab | undefined {
    const shows = (tab: BrowserTab) => [tab, ...tab.popups].some(({ view }) => view.page === page);
    return this.tabs.values().find(shows);
  }
}
