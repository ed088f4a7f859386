// The questions that the shell's page shows beside the user's typing, in whichever page that is.
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { getDesktop } from '../core/desktop.ts';
import { getMainWindow } from '../core/main-window.ts';
import { pushToShell } from '../ipc/push.ts';
import { handleOrReject, receive } from '../ipc/registry.ts';

export function followQuestions(): void {
  /** By the frame that shows them: the main chat can have one of its own. */
  const waiting = new Map<string, () => void>();
  let origin: Page | undefined;

  const enter = () => {
    getMainWindow()?.focus();
    getMainWindow()?.page.focus();
    pushToShell('question:enter', null);
  };
  handleOrReject('question:is-asked', () => getDesktop().typing.takeAct(getMainWindow()?.page));
  receive('question:waiting', ({ frameId, onGone }, isWaiting) => {
    waiting.get(frameId)?.();
    waiting.delete(frameId);
    if (!isWaiting) return;
    const stop = getDesktop().dialogs.wait(enter);
    const offGone = onGone(stop);
    waiting.set(frameId, () => {
      offGone();
      stop();
    });
  });
  handleOrReject('question:entered', () => {
    origin = getDesktop().typing.page;
    return origin !== undefined && origin !== getMainWindow()?.page;
  });
  receive('question:left', () => {
    if (origin && !origin.isDestroyed) origin.focus();
    origin = undefined;
  });
}
