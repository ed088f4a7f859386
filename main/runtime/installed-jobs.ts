// Keeps the scheduler in step with the handlers files on disk. They also supply what the job store
// doesn't keep, the policies, and everything if the store was lost.
import { messageOf } from '../../contracts/message-of.ts';
import { readNormalizedHandlers } from '../../contracts/package/app-dir-reader.ts';
import { resolveAppRuntimeDirPath } from '../app-home/app-layout.ts';
import { listAppIds, sanitizeAppId } from '../app-home/app-paths.ts';
import { readDeclaredJobs, syncAppJobs } from './app-jobs.ts';
import type { RuntimeJobScheduler } from './runtime-job-scheduler.ts';

export async function syncInstalledJobs(scheduler: RuntimeJobScheduler): Promise<void> {
  const folders = await listAppIds();
  const appIds = new Map(folders.map((folder) => [folder, folder]));
  for (const { appId } of scheduler.list()) appIds.set(sanitizeAppId(appId), appId);
  for (const appId of appIds.values()) syncJobsOfApp(scheduler, appId);
}

/** An app that is gone loses its jobs; one with a malformed handlers file keeps them. */
export function syncJobsOfApp(scheduler: RuntimeJobScheduler, appId: string): void {
  try {
    const folder = resolveAppRuntimeDirPath(appId);
    const handlers = folder ? readNormalizedHandlers(folder) : undefined;
    syncAppJobs(scheduler, appId, readDeclaredJobs(appId, handlers).jobs);
  } catch (error) {
    console.warn(`[runtime-job-runner] cannot update the jobs of ${appId}:`, messageOf(error));
  }
}
