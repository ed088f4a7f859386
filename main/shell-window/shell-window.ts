// Creates the shell window and attaches its listeners.
import type { DesktopWindow, Page } from '@kivostrell/desktop-runtime/interface';
import { getDesktop } from '../core/desktop.ts';
import { showEditMenu } from '../core/edit-menu.ts';
import { getMainWindow, setMainWindow } from '../core/main-window.ts';
import { isPackaged } from '../core/packaged.ts';
import { isQuitting } from '../core/quitting.ts';
import { APP_FRAMES_ADDRESS, isShellAddress, SHELL_PAGE } from '../core/shell-address.ts';
import { recordConsole } from '../logs/system-streams.ts';
import { translateApplicationMenu } from './application-menu.ts';
import {
  DEVTOOLS_AUTO_OPEN_DELAY_MS,
  isDevToolsToggleInput,
  shouldAutoOpenDevTools,
  toggleDevTools,
} from './dev-tools.ts';
import { shellWindowPorts } from './ports.ts';
import { buildShellBridge } from './shell-bridge.ts';
import { getDevServerUrl } from './shell-page.ts';
import { closeHides } from './window-rules.ts';
import { readWindowState, saveWindowState } from './window-state.ts';
import { getThemeMode, getWindowTheme } from './window-theme.ts';

const REPEATED_CRASH_MS = 10_000;

export function createShellWindow(): DesktopWindow {
  const state = readWindowState();
  const window = getDesktop().createWindow({
    title: 'KivoStrell',
    bounds: state?.bounds ?? { width: 1280, height: 820 },
    isMaximized: state?.isMaximized,
    isHidden: true,
    minWidth: 760,
    minHeight: 520,
    hasTitleStrip: true,
    page: {
      bridges: [buildShellBridge()],
      background: getWindowTheme().surface,
    },
  });
  setMainWindow(window);
  attachListeners(window);
  for (const listener of shellWindowPorts.onWindowCreated) {
    Promise.try(listener, window).catch((error) =>
      console.error('[main] a window listener failed:', error),
    );
  }
  window.page.load(SHELL_PAGE).catch((error) => {
    // The user may have quit in the meantime.
    if (!window.page.isDestroyed) console.error('[main] the shell page did not load:', error);
  });
  return window;
}

/** Restores and focuses the window, for the dock, a tray or a second launch. */
export function showMainWindow(): void {
  const window = getMainWindow();
  if (!window) {
    createShellWindow();
    return;
  }
  reveal(window);
}

function reveal(window: DesktopWindow): void {
  window
    .show()
    .then(() => window.focus())
    .catch((error) => console.warn('[main] the window could not be shown:', error));
}

function attachListeners(window: DesktopWindow): void {
  const { page } = window;
  // The shell never navigates away: external links open in the user's browser.
  page.decideNavigation((url) => isShellAddress(url) || url.startsWith(APP_FRAMES_ADDRESS));
  page.handlePopup(({ url }) => {
    if (!/^(?:https?|mailto):/i.test(url)) return;
    getDesktop()
      .openExternal(url)
      .catch((error) => console.warn('[main] a link could not be opened:', error.message));
  });
  // Apps share this session, and a session has one handler.
  page.session.handleDownloads((download) =>
    download.page && download.page !== page
      ? shellWindowPorts.findAppViews()?.acceptDownload(download)
      : getDesktop().dialogs.save({ defaultPath: download.suggestedName, askedBy: page }, window),
  );
  recordConsole(page);
  reviveAfterCrashes(page);
  page.on('context-menu', (request) => void showEditMenu(window, request).catch(() => {}));
  page.on('key', (input) => {
    if (isDevToolsToggleInput(input)) toggleDevTools(window);
  });
  window.on('language-changed', translateApplicationMenu);
  window.once('ready-to-show', () => {
    reveal(window);
    openDevToolsIfWanted(window);
  });
  window.on('close', (request) => {
    const hides = closeHides({
      platform: process.platform,
      hasTray: false,
      isQuitting: isQuitting(),
      hasPendingUpdate: Boolean(shellWindowPorts.findDesktopUpdate()?.pendingVersion),
    });
    saveWindowState(window, getThemeMode());
    if (hides) {
      request.cancel();
      void window.hide();
      return;
    }
    // A quit stops the authoring server first. It would take the end of the page in which it tests
    // an app for a fault of that app.
    if (!isQuitting() && shellWindowPorts.isAuthoringServerRunning()) {
      request.cancel();
      void getDesktop().quit();
      return;
    }
    try {
      shellWindowPorts.findAppViews()?.destroyAll();
    } catch (error) {
      console.error('[main] App view cleanup on window close failed:', (error as Error).message);
    }
  });
}

/** Reloads a crashed page at once. A repeated crash delays the reload, to avoid a busy loop. */
function reviveAfterCrashes(page: Page): void {
  let lastMs = Number.NEGATIVE_INFINITY;
  page.on('crashed', ({ reason }) => {
    console.error(`[main] the shell page is gone: ${reason}; reloading it`);
    const isRepeated = performance.now() - lastMs < REPEATED_CRASH_MS;
    lastMs = performance.now();
    const reload = () => {
      if (!isQuitting() && !page.isDestroyed) page.reload().catch(() => {});
    };
    setTimeout(reload, isRepeated ? REPEATED_CRASH_MS : 0).unref();
  });
}

function openDevToolsIfWanted(window: DesktopWindow): void {
  const wanted = shouldAutoOpenDevTools({
    devServerUrl: getDevServerUrl(),
    isPackaged: isPackaged(),
    isOptedIn: process.env.KIVOSTRELL_OPEN_DEVTOOLS === '1',
  });
  if (!wanted) return;
  setTimeout(() => {
    if (window.isDestroyed || window.page.isDevToolsOpen) return;
    window.page.openDevTools();
    console.log('[devtools] opened docked right');
  }, DEVTOOLS_AUTO_OPEN_DELAY_MS);
}
