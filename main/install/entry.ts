import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { listAppIds, resolveAppDir } from '../app-home/app-paths.ts';
import { listShadowEntries } from '../app-index/shadow-registry.ts';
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

/** After the apps index was lost or damaged, the apps' own files still declare their tools. */
export async function restoreToolRegistry(): Promise<void> {
  if (listShadowEntries().length > 0) return;
  const hasDeclaration = (appId: string) => existsSync(join(resolveAppDir(appId), '.kivoagent'));
  for (const appId of (await listAppIds()).filter(hasDeclaration)) {
    await (await import('./refresh-tools.ts')).refreshAppTools(appId);
  }
}

export const removeArchive = async (appId: string) =>
  (await import('./archive.ts')).removeArchive(appId);
