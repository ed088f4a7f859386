// An error in an app's code can keep it from ending a transaction. Its page goes on, and all that it saves
// from then on would be lost when the database is closed.
import { getAppViewManager } from '../../app-views/current-manager.ts';
import { readPageWork } from '../../app-views/lifecycle/page-work.ts';
import { getAppDatabases } from '../../host-services/app-databases.ts';
import { watchCalls } from '../call-watch.ts';
import { isWorkingForApp } from '../entry.ts';
import type { BridgeCall } from '../family.ts';

const checkEveryMs = 1300;
/** Code that goes on may also wait for the browser, which decodes a picture, say. */
const idleChecks = 4;
/** Code that works on its transaction makes one call after the other. */
const pauseMs = 250;
/** A page whose clock sets a timer each second always waits for one. */
const maxTimerMs = 120_000;

/** The call that has begun each app's latest transaction. */
const latest = new Map<string, BridgeCall>();

/** Commits the transaction that the call has begun, once nothing is left that its code could wait for. */
export async function commitIfAbandoned(call: BridgeCall): Promise<void> {
  const { appId, frame } = call;
  latest.set(appId, call);
  const databases = getAppDatabases();
  const startedAt = performance.now();
  const isOpen = () =>
    frame.isAlive() && latest.get(appId) === call && databases.isInTransaction(appId);
  for (let idle = 0; idle < idleChecks && isOpen(); ) {
    await pause(checkEveryMs);
    const mayWaitForTimer = performance.now() - startedAt < maxTimerMs;
    idle = (await isWaiting(appId, mayWaitForTimer)) ? 0 : idle + 1;
  }
  if (isOpen()) await databases.commitAbandoned(appId);
  if (latest.get(appId) === call) latest.delete(appId);
}

async function isWaiting(appId: string, mayWaitForTimer: boolean): Promise<boolean> {
  const { calls, stop } = watchCalls(appId);
  await pause(pauseMs);
  stop();
  if (calls.length > 0 || isWorkingForApp(appId)) return true;
  const page = getAppViewManager()?.getViewEntry(appId)?.page;
  // An inline frame doesn't tell.
  if (!page) return mayWaitForTimer;
  const work = await readPageWork(page);
  return !work || work.requests > 0 || (mayWaitForTimer && work.timers > 0);
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms).unref());
