import { getDesktop } from '../core/desktop.ts';
import { wasMainWindowEverCreated } from '../core/main-window.ts';
import { getShellStorage } from '../core/shell-storage.ts';
import { rebuildApplicationMenu } from './application-menu.ts';
import { onActivate, onAllWindowsClosed } from './last-window.ts';
import { onChildProcessGone, watchPowerAndFocus } from './recovery-hooks.ts';
import { registerShellIPC } from './shell-ipc.ts';
import { serveShellPages } from './shell-page.ts';
import { createShellWindow, showMainWindow } from './shell-window.ts';

/** A shell page that never shows must not hold up the remaining steps for longer than this. */
const SHOW_TIMEOUT_MS = 5000;

const firstShow = Promise.withResolvers<void>();

export function watchChildProcesses(): void {
  getDesktop().on('child-process-gone', onChildProcessGone);
}

export function start(): void {
  const desktop = getDesktop();
  registerShellIPC();
  rebuildApplicationMenu();
  desktop.on('window-all-closed', onAllWindowsClosed);
  // Only the load table opens the first window: its messages must be held during recovery.
  desktop.on('activate', () => wasMainWindowEverCreated() && onActivate());
  desktop.on('second-launch', () => wasMainWindowEverCreated() && showMainWindow());
}

export function watchPower(): void {
  watchPowerAndFocus(getDesktop());
}

export function open(): void {
  serveShellPages(getDesktop().defaultSession);
  createShellWindow().once('ready-to-show', () => firstShow.resolve());
  // The page needs it first of all, and until then this process has nothing to do.
  getShellStorage();
}

export function untilShown(): Promise<void> {
  setTimeout(firstShow.resolve, SHOW_TIMEOUT_MS).unref();
  return firstShow.promise;
}
