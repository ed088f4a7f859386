import { listNames } from './file-tree.ts';
import { getSwapsRoot, removeStaleStagingDirs } from './work-folders.ts';

/** Undoes installs that a crash interrupted. Nothing may open, merge or install an app before this. */
export async function recoverInstalls(): Promise<void> {
  try {
    if ((await listNames(getSwapsRoot())).length > 0) {
      await (await import('./recovery.ts')).settleAllLeftoverSwaps();
    }
    await removeStaleStagingDirs();
  } catch (error) {
    console.warn('[install] recovery failed:', error);
  }
}

export const removeArchive = async (appId: string) =>
  (await import('./archive.ts')).removeArchive(appId);
