import type { Pushes } from '../../contracts/ipc/index.ts';
import { isTrialCopyId } from '../../contracts/package/trial-copy-id.ts';
import { isRecord } from '../../contracts/records.ts';
import { findDesktop } from '../core/desktop.ts';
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

/**
 * For a question that opens a dialog there, which takes the keyboard: waits until the user pauses in
 * typing. By then the question may be settled, and `find` returns nothing.
 */
export async function askInShell<C extends keyof Pushes>(
  channel: C,
  find: () => Pushes[C] | undefined,
): Promise<void> {
  await findDesktop()?.typing.pause();
  const question = find();
  if (question) pushToShell(channel, question);
}
