// Cleans up after installs that a crash interrupted: uncommitted ones are undone.
import { exists } from '../app-branch/recovery.ts';
import { getAppContainerDir, sanitizeAppId } from '../app-home/app-paths.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { whenArchived } from './archive.ts';
import { ContainerSwap } from './container-swap.ts';
import { attempt } from './failure.ts';
import { restoreSnapshot } from './registration.ts';

/** A failure in one app never stops the others. */
export async function settleAllLeftoverSwaps(): Promise<void> {
  for (const { containerName } of await ContainerSwap.list()) {
    await attempt(`recovery of ${containerName}`, () =>
      withContainerLock(containerName, () => settleLeftoverSwaps(containerName)),
    );
  }
}

/** The caller holds the container lock. Throws if a swap cannot be undone. */
export async function settleLeftoverSwaps(appId: string): Promise<void> {
  await whenArchived(appId);
  for (const swap of await ContainerSwap.list()) {
    if (swap.containerName !== sanitizeAppId(appId)) continue;
    const journal = await swap.readJournal();
    // A missing container means that the app was deleted since; it must not come back.
    if (journal && (await exists(getAppContainerDir(appId)))) {
      await swap.undo(journal);
      if (journal.snapshot) await restoreSnapshot(journal.appId, journal.snapshot);
      console.warn(`[install] rolled back an interrupted install of ${journal.appId}`);
    }
    await swap.closeJournal();
    await attempt('archiving the old version', () => swap.dispose());
  }
}
