// The App Window's own page: a drag row and the tab strip. The apps' views cover the rest.
import {
  type Bridge,
  type BridgeWorld,
  bridgeSource,
  callSource,
} from '@kivostrell/desktop-runtime';
import type { AppWindowAPI, TabState } from '../../contracts/ipc/app-window.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import { THEME_ACCENT } from '../../contracts/theme/colors.ts';

/** Left empty, as a drag handle and as room for the system's window buttons. */
export const TITLEBAR_RESERVED = 28;
export const TAB_BAR_HEIGHT = 36;
export const TOP_CHROME_HEIGHT = TITLEBAR_RESERVED + TAB_BAR_HEIGHT;
export const APP_WINDOW_TITLE = 'KivoStrell Apps';
export const APP_WINDOW_BG = '#0b0d10';
export const APP_WINDOW_LIGHT_BG = '#f5f6f8';

export function safeAccentColor(color = ''): string {
  return /^#(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i.test(color) ? color : THEME_ACCENT;
}

export const buildTabBarBridge = (): Bridge => ({ source: bridgeSource(exposeTabBarAPI, null) });

/** The window's own dialogs follow the page's language. */
export const buildTabBarPage = (locale: Locale) => `<!doctype html>
<html lang="${locale}">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'">
<title>${APP_WINDOW_TITLE}</title>
<style>
  :root { --bg: ${APP_WINDOW_BG}; --ink: 242 242 247; color-scheme: dark; }
  :root.light { --bg: ${APP_WINDOW_LIGHT_BG}; --ink: 28 28 30; color-scheme: light; }
  * { box-sizing: border-box; }
  body { margin: 0; overflow: hidden; background: var(--bg); color: rgb(var(--ink) / 0.68);
    font: 12px system-ui, sans-serif; user-select: none; }
  nav { height: ${TAB_BAR_HEIGHT}px; margin-top: ${TITLEBAR_RESERVED}px; overflow: auto hidden;
    scrollbar-width: none; scroll-padding: 8px; border-bottom: 1px solid rgb(var(--ink) / 0.1); }
  #tabs { display: flex; align-items: center; gap: 4px; width: max-content; height: 100%; padding: 0 8px; }
  .tab { display: flex; align-items: center; max-width: 220px; height: 28px; padding-right: 5px; border-radius: 8px; }
  .tab:hover { background: rgb(var(--ink) / 0.06); }
  .tab.active { background: rgb(var(--ink) / 0.12); color: rgb(var(--ink)); }
  button { all: unset; }
  button:focus-visible { outline: 2px solid rgb(var(--ink) / 0.6); outline-offset: -2px; }
  .select { min-width: 48px; padding: 0 6px 0 10px; border-radius: 8px; line-height: 28px;
    overflow: hidden; white-space: nowrap; text-overflow: ellipsis; }
  .select::before { content: ''; display: inline-block; width: 8px; height: 8px; margin-right: 7px;
    border-radius: 50%; background: var(--dot); }
  .close { flex: none; width: 18px; border-radius: 50%; font-size: 14px; line-height: 18px; text-align: center; }
  .close:hover { background: rgb(var(--ink) / 0.16); }
</style>
</head>
<body>
<nav><div id="tabs"></div></nav>
<script>${callSource(runTabBar)}</script>
</body>
</html>`;

function exposeTabBarAPI(bridge: BridgeWorld): void {
  const api: AppWindowAPI = {
    onState: (handler) => bridge.on('app-window:state', handler as (state: unknown) => void),
    onTheme: (handler) => bridge.on('app-window:theme', handler as (mode: unknown) => void),
    selectTab: (appId) => bridge.send('app-window:select-tab', appId),
    closeTab: (appId) => bridge.send('app-window:close-tab', appId),
  };
  bridge.expose('appWindowAPI', api);
  addEventListener('DOMContentLoaded', () => {
    const tabs = document.getElementById('tabs');
    if (!tabs) return;
    new ResizeObserver(() => bridge.send('app-window:tabs-end', tabs.offsetWidth)).observe(tabs);
  });
}

function runTabBar(): void {
  const api = (window as unknown as { appWindowAPI: AppWindowAPI }).appWindowAPI;
  const strip = document.querySelector('nav') as HTMLElement;
  const list = document.getElementById('tabs') as HTMLElement;
  const create = (tag: string, properties: Partial<HTMLElement>) =>
    Object.assign(document.createElement(tag), properties);

  function renderTab({ appId, title, iconColor }: TabState, isActive: boolean): HTMLElement {
    const tab = create('div', { className: isActive ? 'tab active' : 'tab', title });
    tab.style.setProperty('--dot', iconColor);
    tab.append(
      create('button', {
        className: 'select',
        textContent: title,
        ariaCurrent: String(isActive),
        onclick: () => api.selectTab(appId),
      }),
      create('button', {
        className: 'close',
        textContent: '×',
        ariaLabel: `× ${title}`,
        onclick: () => api.closeTab(appId),
      }),
    );
    return tab;
  }

  api.onState(({ tabs = [], activeTab }) => {
    const elements = tabs.map((tab) => renderTab(tab, tab.appId === activeTab));
    list.replaceChildren(...(elements.length > 0 ? elements : ['无标签']));
    list.querySelector('.active')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  });
  api.onTheme((mode) => document.documentElement.classList.toggle('light', mode === 'light'));
  strip.addEventListener(
    'wheel',
    (event) => {
      if (Math.abs(event.deltaY) <= Math.abs(event.deltaX)) return;
      event.preventDefault();
      strip.scrollLeft += event.deltaY;
    },
    { passive: false },
  );
}
