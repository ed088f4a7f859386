// The App Window holds full-screened apps as tabs. It opens with its first tab and closes with its
// last. It only borrows the views: however a tab ends, its view goes back to the app view manager.
import type { DesktopWindow } from '@kivostrell/desktop-runtime/interface';
import type { AppWindowState, AppWindowThemeMode } from '../../contracts/ipc/app-window.ts';
import type { AppWindowTab, AppWindowTabs } from '../app-views/ports.ts';
import { getDesktop } from '../core/desktop.ts';
import { getMainWindow } from '../core/main-window.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import {
  APP_WINDOW_BG,
  APP_WINDOW_LIGHT_BG,
  APP_WINDOW_TITLE,
  buildTabBarBridge,
  buildTabBarPage,
  safeAccentColor,
  TAB_BAR_HEIGHT,
  TITLEBAR_RESERVED,
  TOP_CHROME_HEIGHT,
} from './tab-bar.ts';

/** Keeps the new window from hiding the shell's completely. */
const CASCADE_OFFSET = 40;

export class AppWindowManager implements AppWindowTabs {
  readonly #tabs = new Map<string, AppWindowTab>();
  #window: DesktopWindow | undefined;
  #activeTab: string | null = null;
  #theme: AppWindowThemeMode = 'dark';
  #tabsEnd = 0;

  /** An app that already has a tab is brought to the front. */
  addTab(tab: AppWindowTab): void {
    if (tab.view.page.isDestroyed) return;
    this.#window ??= this.#open();
    const window = this.#window;
    if (!this.#tabs.has(tab.appId)) {
      this.#tabs.set(tab.appId, tab);
      window.addView(tab.view);
    }
    this.showTab(tab.appId);
  }

  showTab(appId: string): void {
    this.selectTab(appId);
    this.#window?.show().catch(() => {});
  }

  selectTab(appId: string): void {
    if (!this.#tabs.has(appId)) return;
    this.#bringToFront(appId);
    this.focusTab();
  }

  #bringToFront(appId: string): void {
    this.#activeTab = appId;
    this.#layOut();
    this.sendState();
  }

  /** A tab that comes to the front while the user is in another window must not show a cursor there. */
  focusTab(): void {
    if (this.#window?.isFocused) this.#tabs.get(this.#activeTab ?? '')?.view.page.focus();
  }

  /** Leaves the keyboard alone: the user may just have turned to the main window, to bring the app back. */
  closeTab(appId: string): void {
    const tab = this.#tabs.get(appId);
    if (!tab) return;
    const order = [...this.#tabs.keys()];
    const index = order.indexOf(appId);
    const neighbour = order[index + 1] ?? order[index - 1];
    this.#handBack(tab);
    if (neighbour === undefined) this.#window?.close().catch(() => {});
    else if (this.#activeTab === appId) this.#bringToFront(neighbour);
    else this.sendState();
  }

  setTheme(mode: AppWindowThemeMode): void {
    this.#theme = mode;
    this.#window?.page.send('app-window:theme', mode);
  }

  setTabsEnd(x: number): void {
    this.#tabsEnd = x;
    this.#updateDragAreas();
  }

  isTabBar(frameId: string): boolean {
    return this.#window?.page.frames.some(({ id }) => id === frameId) ?? false;
  }

  #open(): DesktopWindow {
    const shell = getMainWindow();
    const background = this.#theme === 'light' ? APP_WINDOW_LIGHT_BG : APP_WINDOW_BG;
    const window = getDesktop().createWindow({
      title: APP_WINDOW_TITLE,
      bounds: shell && {
        ...shell.bounds,
        x: shell.bounds.x + CASCADE_OFFSET,
        y: shell.bounds.y + CASCADE_OFFSET,
      },
      minWidth: 480,
      minHeight: 320,
      page: { bridges: [buildTabBarBridge()], background },
    });
    const { page } = window;
    page.decideNavigation(() => false);
    page.setZoomFactor(shell?.page.zoomFactor ?? 1).catch(() => {});
    page.on('zoom-changed', () => this.#layOut());
    page.on('loaded', () => {
      this.setTheme(this.#theme);
      if (this.#activeTab) this.selectTab(this.#activeTab);
    });
    page.once('crashed', () => void page.reload().catch(() => {}));
    window.on('bounds-changed', () => this.#layOut());
    window.on('focus', () => this.focusTab());
    window.once('close', () => this.#releaseWindow());
    const loading = readMainWindowLocale().then((locale) => page.loadHtml(buildTabBarPage(locale)));
    loading.catch((error) => {
      if (this.#window === window) console.error('[AppWindow] the tab bar did not load:', error);
    });
    return window;
  }

  /** Runs as the window starts to close: views that are still attached would die with it. */
  #releaseWindow(): void {
    console.log(`[AppWindow] window close (preempt, had ${this.#tabs.size} tab(s))`);
    for (const tab of [...this.#tabs.values()]) this.#handBack(tab);
    this.#activeTab = null;
    this.#window = undefined;
  }

  #handBack(tab: AppWindowTab): void {
    this.#tabs.delete(tab.appId);
    this.#window?.removeView(tab.view);
    try {
      tab.onClosed();
    } catch (error) {
      console.error('[AppWindow] onTabClosed during close threw:', error);
    }
  }

  #layOut(): void {
    const window = this.#window;
    if (!window) return;
    // The content size is unknown until the window is on the screen.
    const { width, height } = window.contentSize.width > 0 ? window.contentSize : window.bounds;
    const y = Math.round(TOP_CHROME_HEIGHT * window.page.zoomFactor);
    const bounds = { x: 0, y, width, height: Math.max(0, height - y) };
    for (const { appId, view, onLayout } of this.#tabs.values()) {
      if (view.page.isDestroyed) continue;
      const isVisible = appId === this.#activeTab;
      view.setBounds(bounds);
      view.setVisible(isVisible);
      onLayout(isVisible, bounds, window);
    }
    this.#updateDragAreas();
  }

  #updateDragAreas(): void {
    if (!this.#window) return;
    const { contentSize, page } = this.#window;
    const x = Math.min(this.#tabsEnd * page.zoomFactor, contentSize.width);
    const y = TITLEBAR_RESERVED * page.zoomFactor;
    this.#window.setDragAreas([
      { x: 0, y: 0, width: contentSize.width, height: y },
      { x, y, width: contentSize.width - x, height: TAB_BAR_HEIGHT * page.zoomFactor },
    ]);
  }

  sendState(): void {
    const tabs = [...this.#tabs.values()].map(({ appId, readTitle, iconColor }) => ({
      appId,
      title: readTitle(),
      iconColor: safeAccentColor(iconColor),
    }));
    const state: AppWindowState = { tabs, activeTab: this.#activeTab };
    this.#window?.page.send('app-window:state', state);
  }
}
