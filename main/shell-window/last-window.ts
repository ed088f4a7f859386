// What happens when no window is left, and when the user comes back to the program.
import { bootLog } from '../core/boot-diagnostics.ts';
import { getDesktop } from '../core/desktop.ts';
import { getMainWindow, wasMainWindowEverCreated } from '../core/main-window.ts';
import { isQuitting } from '../core/quitting.ts';
import { shellWindowPorts } from './ports.ts';
import { createShellWindow, showMainWindow } from './shell-window.ts';
import { afterLastWindow, type LastWindowFacts } from './window-rules.ts';

export function onAllWindowsClosed(): void {
  const everCreated = wasMainWindowEverCreated();
  const update = shellWindowPorts.findDesktopUpdate();
  bootLog(`event: window-all-closed (mainWindowEverCreated=${everCreated})`, 'WARN');
  if (!everCreated) {
    bootLog('window-all-closed before main window — ignoring (startup transient)', 'WARN');
    return;
  }
  // Quitting closes the windows too.
  if (isQuitting()) return;
  const facts: LastWindowFacts = {
    wasMainWindowEverCreated: everCreated,
    needsManualInstallation: Boolean(update?.needsManualInstallation),
    hasPendingUpdate: Boolean(update?.pendingVersion),
    isAuthoringServerRunning: shellWindowPorts.isAuthoringServerRunning(),
  };
  const next = afterLastWindow(facts);
  if (facts.needsManualInstallation) {
    console.log('[main] last window closed: the update stays on the manual install path');
  }
  if (next === 'install-update') void update?.quitAndInstall();
  if (next === 'quit') void getDesktop().quit();
}

export function onActivate(): void {
  if (getMainWindow()) showMainWindow();
  else if (getDesktop().windows.length === 0) createShellWindow();
  const update = shellWindowPorts.findDesktopUpdate();
  // The first prompt may have been dismissed.
  if (update?.pendingVersion) void update.promptInstall(update.pendingVersion);
}
