import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { resolveActiveDir } from '../app-home/app-layout.ts';
import { listAppIds } from '../app-home/app-paths.ts';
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

/**
 * After the apps index was lost or damaged, the apps' own files still declare their tools. The index may
 * also have those of a change that was being edited at the end.
 */
export async function restoreToolRegistry(): Promise<void> {
  const known = listShadowEntries();
  const hasDeclaration = (appId: string) => existsSync(join(resolveActiveDir(appId), '.kivoagent'));
  const outdated =
    known.length === 0
      ? (await listAppIds()).filter(hasDeclaration)
      : known
          .filter(({ app_id, install_dir }) => install_dir !== resolveActiveDir(app_id))
          .map(({ app_id }) => app_id);
  for (const appId of outdated) {
    await (await import('./refresh-tools.ts')).refreshAppTools(appId);
  }
}

export const removeArchive = async (appId: string) =>
  (await import('./archive.ts')).removeArchive(appId);
