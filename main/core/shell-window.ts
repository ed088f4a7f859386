// The window of the shell page.
import type { DesktopWindow } from '@kivostrell/desktop-runtime/interface';

let mainWindow: DesktopWindow | undefined;

export function getMainWindow(): DesktopWindow | undefined {
  return mainWindow?.isDestroyed ? undefined : mainWindow;
}
