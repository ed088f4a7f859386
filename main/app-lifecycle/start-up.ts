import {
  type RecoveredApp,
  recoverInterruptedBranchOperations,
} from '../app-branch/boot-recovery.ts';
import { type ScheduleTrashGCHandle, scheduleTrashGC } from '../app-branch/trash-gc.ts';
import { getAppsRoot } from '../app-home/app-paths.ts';
import { restoreLostRevision } from '../file-broker/revision.ts';
import { getFileBroker } from '../file-broker/services.ts';

const trashSweepMs = 60 * 60 * 1000;

/**
 * Brings all apps in order. Only for the one running instance of the program: a second one would
 * "finish" the merge that the first is doing.
 */
export function recoverApps(): Promise<RecoveredApp[]> {
  return recoverInterruptedBranchOperations(async (appId) => {
    await restoreLostRevision(appId);
    await getFileBroker().settle(appId);
    // Finishes a commit that was cut short. What it can't mend is better said now than at an edit.
    await getFileBroker()
      .getAppRev(appId)
      .catch((error: Error) => console.warn(`[file-broker] ${error.message}`));
  });
}

/** The first sweep comes after an hour, when the start is long over. */
export function startTrashCollection(): ScheduleTrashGCHandle {
  return scheduleTrashGC(getAppsRoot(), trashSweepMs);
}
