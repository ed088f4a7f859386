// Identifies a message's sender by its frame, never by its content.
import type { Frame } from '@kivostrell/desktop-runtime/interface';
import { getMainWindow } from '../core/main-window.ts';
import { isShellAddress } from '../core/shell-address.ts';
import type { Caller } from './registry.ts';

const appOfPage = new Map<number, string>();
const testLoads = new Set<number>();

/** Attributes this page's messages to an app. Returns a function that undoes it. */
export function assignPageToApp(pageId: number, appId: string, isTestLoad = false): () => void {
  appOfPage.set(pageId, appId);
  if (isTestLoad) testLoads.add(pageId);
  return () => {
    appOfPage.delete(pageId);
    testLoads.delete(pageId);
  };
}

export function callerOf(frame: Frame): Caller {
  const appId = appOfPage.get(frame.page.id);
  const isShell = frame.page === getMainWindow()?.page && isShellAddress(frame.url);
  return {
    kind: isShell ? 'shell' : appId ? 'app' : 'other',
    appId,
    frameId: frame.id,
    isOffline: frame.isConfined,
    isTestLoad: testLoads.has(frame.page.id),
    send: (channel, payload) => frame.send(channel, payload),
    isAlive: () => frame.isAlive(),
    onGone: (listener) => frame.onGone(listener),
  };
}
