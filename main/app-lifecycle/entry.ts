import type { Disposer } from '../core/shutdown.ts';
import { registerAppFileIPC } from './app-files.ts';
import { registerAppBranchIPC } from './branch-requests.ts';
import { recoverSealedBranchOnlySdkCreates } from './sealed-creates.ts';
import { recoverApps, startTrashCollection } from './start-up.ts';

export { removeDeletedApps } from './delete-app.ts';

export function start(): void {
  registerAppFileIPC();
  registerAppBranchIPC();
}

/** Finishes interrupted merges and discards. No page may open an app before this is done. */
export async function recoverBranches(): Promise<void> {
  await recoverApps();
}

export async function recoverCreations(): Promise<void> {
  await recoverSealedBranchOnlySdkCreates();
}

export function collectTrash(): Disposer {
  const timer = startTrashCollection();
  return () => timer.cancel();
}
