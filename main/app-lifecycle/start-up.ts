import {
  type RecoveredApp,
  recoverInterruptedBranchOperations,
} from '../app-branch/boot-recovery.ts';
import { type ScheduleTrashGCHandle, scheduleTrashGC } from '../app-branch/trash-gc.ts';
import { inspectAppLayout } from '../app-home/app-layout.ts';
import { getAppsRoot, listAppIds, setActiveAppMode } from '../app-home/app-paths.ts';
import { readAppRevWithDualValidation, restoreLostRevision } from '../file-broker/revision.ts';
import { getFileBroker } from '../file-broker/services.ts';

const trashSweepMs = 60 * 60 * 1000;

/**
 * A change that waits in an app's branch copy is for its editor alone, also after a restart. Call it
 * before anything loads, wakes or runs an app.
 */
export async function selectStableCopies(): Promise<void> {
  for (const appId of await listAppIds()) {
    if (inspectAppLayout(appId).hasMainIndex) setActiveAppMode(appId, 'main');
  }
}

/**
 * Recovers all apps. Call it only while holding the single-instance lock: a second instance would
 * "finish" a merge that the first is still performing.
 */
export function recoverApps(): Promise<RecoveredApp[]> {
  return recoverInterruptedBranchOperations(async (appId) => {
    await restoreLostRevision(appId);
    await getFileBroker().settle(appId);
    // Finishes an interrupted commit, and reports any inconsistency now rather than at the next
    // edit.
    await readAppRevWithDualValidation(appId).catch((error: Error) =>
      console.warn(`[file-broker] ${error.message}`),
    );
  });
}

/** The first sweep runs after an hour, so that it never slows down start-up. */
export function startTrashCollection(): ScheduleTrashGCHandle {
  return scheduleTrashGC(getAppsRoot(), trashSweepMs);
}
