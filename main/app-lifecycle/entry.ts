import type { Disposer } from '../core/shutdown.ts';
import { registerOnFirstUse } from '../ipc/registry.ts';
import { recoverApps, selectStableCopies, startTrashCollection } from './start-up.ts';

export { removeDeletedApps } from './delete-app.ts';

export function start(): void {
  // One registration, so that a write and the merge that follows it keep their order.
  registerOnFirstUse(['app', 'app-html', 'app-manifest', 'app-session'], async () => {
    const [files, branches] = await Promise.all([
      import('./app-files.ts'),
      import('./branch-requests.ts'),
    ]);
    files.registerAppFileIPC();
    branches.registerAppBranchIPC();
  });
}

/** Finishes interrupted merges and discards. No page may open an app before this is done. */
export async function recoverBranches(): Promise<void> {
  await recoverApps();
  await selectStableCopies();
}

export async function recoverCreations(): Promise<void> {
  await (await import('./sealed-creates.ts')).recoverSealedBranchOnlySdkCreates();
}

export function collectTrash(): Disposer {
  const timer = startTrashCollection();
  return () => timer.cancel();
}
