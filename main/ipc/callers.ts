// Who sent a message: decided by the frame it came from, never by what it says.
import type { Frame } from '@kivostrell/desktop-runtime/interface';
import { getMainWindow } from '../core/main-window.ts';
import { isShellAddress } from '../core/shell-address.ts';
import type { Caller } from './registry.ts';

const appOfPage = new Map<number, string>();

/** From now on, messages of this page come from this app. Returns the removal. */
export function assignPageToApp(pageId: number, appId: string): () => void {
  appOfPage.set(pageId, appId);
  return () => void appOfPage.delete(pageId);
}

export function callerOf(frame: Frame): Caller {
  const appId = appOfPage.get(frame.page.id);
  const isShell = frame.page === getMainWindow()?.page && isShellAddress(frame.url);
  return {
    kind: isShell ? 'shell' : appId ? 'app' : 'other',
    appId,
    frameId: frame.id,
    send: (channel, payload) => frame.send(channel, payload),
    isAlive: () => frame.isAlive(),
    onGone: (listener) => frame.onGone(listener),
  };
}
