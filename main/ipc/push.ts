import type { Pushes } from '../../contracts/ipc/index.ts';
import { getMainWindow } from '../core/main-window.ts';

/** Sends to every frame of the shell page. Does nothing without a window, and never throws. */
export function pushToShell<C extends keyof Pushes>(channel: C, payload: Pushes[C]): void {
  try {
    getMainWindow()?.page.sendToAllFrames(channel, payload);
  } catch (error) {
    console.warn(`[ipc] push on '${channel}' failed:`, error);
  }
}
