import type { Pushes } from '../../contracts/ipc/index.ts';
import { isTrialCopyId } from '../../contracts/package/trial-copy-id.ts';
import { isRecord } from '../../contracts/records.ts';
import { getMainWindow } from '../core/main-window.ts';

/**
 * Sends to every frame of the shell page. Does nothing without a window, and never throws. The shell
 * knows no trial copies, so it hears nothing of them.
 */
export function pushToShell<C extends keyof Pushes>(channel: C, payload: Pushes[C]): void {
  if (isRecord(payload) && 'appId' in payload && isTrialCopyId(payload.appId)) return;
  try {
    getMainWindow()?.page.sendToAllFrames(channel, payload);
  } catch (error) {
    console.warn(`[ipc] push on '${channel}' failed:`, error);
  }
}
