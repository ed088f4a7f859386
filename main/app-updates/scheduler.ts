// Polls the sources of all subscribed apps, one poll at a time. It shows nothing itself.
import type { CheckResult } from '../../contracts/install/update-state.ts';
import type { PollReply } from '../../contracts/ipc/app-update.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { getAppsRoot } from '../app-home/app-paths.ts';
import { getUserDataDir } from '../core/paths.ts';
import {
  backfillInstalledUpdateSubscriptions,
  loadStore,
  migrateUpdateSubscriptions,
} from './update-store.ts';

const STARTUP_DELAY_MS = 5000;
const DAILY_INTERVAL_MS = 10 * 60 * 60_000;

type Trigger = 'startup' | 'daily' | 'manual';
type OnUpdatesAvailable = (updates: CheckResult[]) => void;

let timers: NodeJS.Timeout[] = [];
let onUpdatesAvailable: OnUpdatesAvailable | undefined;
let isInFlight = false;

const log = (line: string) => console.log(`[update-scheduler] ${line}`);

/** A second call only replaces the handler. */
export function startUpdateScheduler(options: { onUpdatesAvailable: OnUpdatesAvailable }): void {
  onUpdatesAvailable = options.onUpdatesAvailable;
  if (timers.length > 0) return;
  timers = [
    setTimeout(() => pollWhenIdle('startup'), STARTUP_DELAY_MS),
    setInterval(() => pollWhenIdle('daily'), DAILY_INTERVAL_MS),
  ];
}

export function stopUpdateScheduler(): void {
  for (const timer of timers.splice(0)) clearTimeout(timer);
  onUpdatesAvailable = undefined;
}

export const checkNow = () => pollWhenIdle('manual');

async function pollWhenIdle(trigger: Trigger): Promise<PollReply> {
  if (isInFlight) {
    log(`${trigger} poll skipped — another check is in flight`);
    return { ok: true, inFlight: true };
  }
  isInFlight = true;
  try {
    return { ok: true, updates: await poll(trigger) };
  } catch (error) {
    console.warn(`[update-scheduler] poll fatal: ${messageOf(error)}`);
    return { ok: false, error: messageOf(error) };
  } finally {
    isInFlight = false;
  }
}

async function poll(trigger: Trigger): Promise<CheckResult[]> {
  log(`poll start (trigger=${trigger})`);
  const userDataDir = getUserDataDir();
  const { removed, normalized } = migrateUpdateSubscriptions(userDataDir);
  if (removed + normalized > 0) {
    log(`migrated update subscriptions (removed=${removed}, normalized=${normalized})`);
  }
  const { scanned, written } = backfillInstalledUpdateSubscriptions(userDataDir, getAppsRoot());
  if (written > 0) {
    log(`backfilled ${written} missing update subscription(s) from ${scanned} installed app(s)`);
  }

  // Without subscriptions the HTTP client need not be loaded.
  const hasSubscriptions = Object.keys(loadStore(userDataDir).apps).length > 0;
  const updates = hasSubscriptions
    ? await (await import('./checker.ts')).pollAllSubscribedApps(userDataDir)
    : [];
  if (updates.length === 0) {
    log(`no updates (trigger=${trigger})`);
  } else {
    const list = updates.map(({ app_id, remote_version }) => `${app_id}@${remote_version}`);
    log(`${updates.length} update(s) available: ${list.join(', ')}`);
    onUpdatesAvailable?.(updates);
  }
  return updates;
}
