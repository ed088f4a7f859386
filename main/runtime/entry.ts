import { setTimeout as sleep } from 'node:timers/promises';
import type { CreateViewCompanion } from '../app-views/companion.ts';
import { lazy } from '../core/lazy.ts';
import { isQuitting } from '../core/quitting.ts';
import type { Disposer } from '../core/shutdown.ts';
import { pushToShell } from '../ipc/push.ts';
import { registerOnFirstUse } from '../ipc/registry.ts';
import { isWorkingOnWake } from './recent-wakes.ts';

const services = lazy(() => import('./services.ts'));
const installedJobs = lazy(() => import('./installed-jobs.ts'));
/** Overdue jobs fire at once. They should not slow the first paint, or find no model route yet. */
const runnerDelayMs = 5000;

export function registerMainChatRuntimes(): void {
  registerOnFirstUse(['main-chat-runtime'], async () =>
    (await import('./main-chat-runtimes.ts')).registerMainChatRuntimeIPC(),
  );
}

export async function startJobRunner(): Promise<Disposer | undefined> {
  await sleep(runnerDelayMs, undefined, { ref: false });
  if (isQuitting()) return undefined;
  const { getRuntimeJobScheduler, getWakeManager } = await services.load();
  const { startRuntimeJobRunner } = await import('./runtime-job-runner.ts');
  const scheduler = getRuntimeJobScheduler();
  await (await installedJobs.load()).syncInstalledJobs(scheduler);
  // The record database stays closed until the first wake.
  return startRuntimeJobRunner({
    scheduler,
    wakes: { dispatchWake: (wake) => getWakeManager().dispatchWake(wake) },
  });
}

export async function startNotifyBridge(): Promise<Disposer | undefined> {
  const { initNotifyBridge } = await import('./notify-bridge.ts');
  const bridge = await initNotifyBridge((record) => pushToShell('kivo:cron-completed', record));
  return bridge?.close;
}

export const createViewCompanion: CreateViewCompanion = ({ appId }) => ({
  isBusy: () => isWorkingOnWake(appId),
  onLoadEnded: () => followDeclaredJobs(appId),
});

/** Call it when the app has loaded: the agent edits an app's triggers without an install. */
export async function followDeclaredJobs(appId: string): Promise<void> {
  const scheduler = (await services.load()).getRuntimeJobScheduler();
  (await installedJobs.load()).syncJobsOfApp(scheduler, appId);
}

/** For the deletion of an app. */
export async function unregisterAppJobs(appId: string): Promise<void> {
  (await services.load()).getRuntimeJobScheduler().replaceAppJobs(appId, []);
}
