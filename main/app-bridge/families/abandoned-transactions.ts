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

interface Transaction {
  startedAt: number;
  /** How many checks in a row have found nothing that its code could wait for, except for the user. */
  idle: number;
  /** The app has gone on writing after a pause, and has not ended it. */
  isLeft: boolean;
  /** What the latest check says. A few more have to say so while the page could still go on. */
  hasBrokenOff: boolean;
}

/** Each app's latest one. */
const latest = new Map<string, Transaction>();

/**
 * Commits the transaction that the call has begun, once its code has broken off. Code that asks the user whether
 * to keep the changes waits as quietly, but ends the transaction when they answer.
 */
export async function commitIfAbandoned({ appId, frame }: BridgeCall): Promise<void> {
  const transaction: Transaction = {
    startedAt: performance.now(),
    idle: 0,
    isLeft: false,
    hasBrokenOff: false,
  };
  latest.set(appId, transaction);
  const databases = getAppDatabases();
  const isOpen = () =>
    frame.isAlive() && latest.get(appId) === transaction && databases.isInTransaction(appId);
  let isAbandoned = false;
  while (isOpen() && !isAbandoned) {
    await pause(checkEveryMs);
    if (!isOpen()) break;
    const { isWaiting, hasFailed } = await inspectCode(appId, transaction);
    transaction.idle = isWaiting ? 0 : transaction.idle + 1;
    transaction.hasBrokenOff = !isWaiting && (transaction.isLeft || hasFailed);
    isAbandoned = transaction.idle >= idleChecks && transaction.hasBrokenOff;
  }
  // The database's process logs a failure.
  if (isOpen()) await databases.commitAbandoned(appId).catch(() => {});
  if (latest.get(appId) === transaction) latest.delete(appId);
}

/** For a page that is gone. Code that was still at work on its transaction must not leave half of it. */
export async function endTransaction(appId: string): Promise<void> {
  const databases = getAppDatabases();
  if (!databases.isOpen(appId)) return;
  if (latest.get(appId)?.hasBrokenOff) await databases.commitAbandoned(appId);
  else await databases.exec(appId, 'ROLLBACK');
}

/** Call it for each statement that the app executes. */
export function noteStatement(appId: string): void {
  const transaction = latest.get(appId);
  if (!transaction || transaction.idle < idleChecks) return;
  transaction.isLeft = true;
  transaction.idle = 0;
}

async function inspectCode(appId: string, { startedAt }: Transaction) {
  const { calls, stop } = watchCalls(appId);
  await pause(pauseMs);
  stop();
  const ageMs = performance.now() - startedAt;
  const mayWaitForTimer = ageMs < maxTimerMs;
  const page = getAppViewManager()?.getViewEntry(appId)?.page;
  // An inline frame doesn't tell.
  if (!page) return { isWaiting: calls.length > 0 || mayWaitForTimer, hasFailed: true };
  const work = await readPageWork(page);
  const isWaiting =
    calls.length > 0 ||
    isWorkingForApp(appId) ||
    !work ||
    work.requests > 0 ||
    (mayWaitForTimer && work.timers > 0);
  return { isWaiting, hasFailed: (work?.msSinceError ?? Number.POSITIVE_INFINITY) < ageMs };
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms).unref());
