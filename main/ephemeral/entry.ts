import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { listAppIds } from '../app-home/app-paths.ts';
import { getStagingBase } from '../app-home/staging-mounts.ts';
import { lazy } from '../core/lazy.ts';
import { getPromotionPaths, JOURNAL } from './promotion-paths.ts';

const sweep = lazy(async () => {
  if (!existsSync(getStagingBase())) return;
  await (await import('./orphan-sessions.ts')).removeOrphanSessions();
});

/** Runs once per process. A new host waits for it, or it would be taken for a leftover. */
export const removeOrphanSessions = (): Promise<void> => sweep.load();

/** Nothing may open or merge an app before this. */
export async function recoverPromotions(): Promise<void> {
  for (const appId of await listAppIds()) {
    const { target, next, prev, lock } = getPromotionPaths(appId);
    if (![next, prev, lock, join(target, JOURNAL)].some((path) => existsSync(path))) continue;
    try {
      await (await import('./promotion.ts')).recoverPromotion(appId);
    } catch (error) {
      console.warn(`[promote:recovery] ${appId} was not recovered:`, error);
    }
  }
}
