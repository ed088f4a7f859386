// Background work of framed apps. It outlasts the user's leaving, as it does in a view.
import { setTimeout as sleep } from 'node:timers/promises';
import { isWorkingForApp } from '../app-bridge/entry.ts';
import { type FramedPage, findFramedPage, reloadFramedPage } from '../app-views/framed-pages.ts';
import { deviceBroker } from '../device/entry.ts';
import { findFeishuSupervisor } from '../feishu/entry.ts';
import { processesByApp } from '../host-process/open-apps.ts';
import { hasRunningCalls } from '../mcp-proxy/page-activity.ts';
import { isWorkingOnWake } from '../runtime/recent-wakes.ts';
import { closeHiddenView } from './hidden-view.ts';

const checkIntervalMs = 500;

/**
 * Resolves once the frame can be closed without ending a tool call, a wake, a program or a connection to
 * a device, and without missing the messages that the app waits for.
 */
export async function whenFrameIdle(appId: string): Promise<void> {
  while (isAtWork(appId) || isListening(appId))
    await sleep(checkIntervalMs, undefined, { ref: false });
}

/** For when another page has changed the app's data: that one goes, and the framed one loads again. */
export async function replaceBothPages({ appId, isAlive }: FramedPage): Promise<void> {
  while (isAlive() && (isAtWork(appId) || !closeHiddenView(appId))) {
    await sleep(checkIntervalMs, undefined, { ref: false });
  }
  if (isAlive()) reloadFramedPage(appId);
}

function isAtWork(appId: string): boolean {
  const page = findFramedPage(appId);
  if (!page) return false;
  return (
    hasRunningCalls(page) ||
    isWorkingForApp(appId) ||
    isWorkingOnWake(appId) ||
    !!processesByApp.get(appId)?.isBusy
  );
}

function isListening(appId: string): boolean {
  if (!findFramedPage(appId)) return false;
  return (
    !!deviceBroker.current?.hasOpenHandles(appId) ||
    !!findFeishuSupervisor()?.inbox.claims.has(appId)
  );
}
