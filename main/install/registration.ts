// What the rest of the program knows about an installed app: index row, registry entry and jobs.
import type { ShadowRegistryEntry } from '../../contracts/ipc/apps-index.ts';
import { removeAppIndex, upsertAppIndex } from '../app-index/index-database.ts';
import { removeShadowEntry, upsertShadowEntry } from '../app-index/shadow-registry.ts';
import { getRuntimeJobScheduler } from '../runtime/services.ts';
import { attempt } from './failure.ts';
import type { InstallSnapshot } from './hooks.ts';
import { restoreStateBackup } from './lifecycle-state.ts';

/** The index comes first, so that a database failure is never announced. */
export function registerApp(entry: ShadowRegistryEntry): void {
  upsertAppIndex(entry);
  upsertShadowEntry(entry);
}

/** Takes back whatever an install registered. Never throws; one failed step doesn't stop the rest. */
export async function restoreSnapshot(
  appId: string,
  { entry, jobs }: InstallSnapshot,
): Promise<void> {
  await attempt('restoring the saved state', () => restoreStateBackup(appId));
  await attempt('restoring the jobs', () => getRuntimeJobScheduler().replaceAppJobs(appId, jobs));
  await attempt('restoring the apps index', () =>
    entry ? upsertAppIndex(entry) : removeAppIndex(appId),
  );
  await attempt('restoring the registry', () =>
    entry ? upsertShadowEntry(entry) : removeShadowEntry(appId),
  );
}
