// The shell window. Look it up at each use: it can be closed and created again.
import type { DesktopWindow } from '@kivostrell/desktop-runtime/interface';

let mainWindow: DesktopWindow | undefined;
let everCreated = false;

export function getMainWindow(): DesktopWindow | undefined {
  return mainWindow?.isDestroyed ? undefined : mainWindow;
}

export function setMainWindow(window: DesktopWindow): void {
  mainWindow = window;
  everCreated = true;
}

export async function showMainWindow(): Promise<void> {
  await getMainWindow()?.show();
  await getMainWindow()?.focus();
}

export const wasMainWindowEverCreated = () => everCreated;
