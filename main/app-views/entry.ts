import type { DesktopWindow } from '@kivostrell/desktop-runtime/interface';
import { lazy } from '../core/lazy.ts';
import { getMainWindow } from '../core/main-window.ts';
import { registerOnFirstUse } from '../ipc/registry.ts';

const managerModule = lazy(() => import('./manager.ts'));

/** Gives a new shell window its manager. Does nothing if the window has one. */
export async function bindWindow(window: DesktopWindow | undefined): Promise<void> {
  const { initAppViewManager } = await managerModule.load();
  if (window && !window.isDestroyed) initAppViewManager(window);
}

export const start = () => bindWindow(getMainWindow());

export function registerChannels(): void {
  registerOnFirstUse(['app-view'], async () => {
    const [{ setupAppViewIPC }] = await Promise.all([import('./app-view-ipc.ts'), start()]);
    setupAppViewIPC();
  });
}
