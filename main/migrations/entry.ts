// Carries over the app folders of older versions. The migrations load only when there is work.
import { existsSync } from 'node:fs';
import { messageOf } from '../../contracts/message-of.ts';
import { getAppPermissions } from '../app-access/permission-store.ts';
import { inspectAppLayout } from '../app-home/app-layout.ts';
import { getLegacyKivoAgentAppsRoot, listAppIds } from '../app-home/app-paths.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { logResult } from './log-result.ts';

/** Nothing may write to an app or open its database before this. */
export async function migrateAppFolders(): Promise<void> {
  if (existsSync(getLegacyKivoAgentAppsRoot())) {
    // Throws on a full disk, so that an app that still lacks files is not split.
    const { migrateKivoAgentAppsToUnified } = await import('./agent-store.ts');
    logResult('agent app store', await migrateKivoAgentAppsToUnified());
  }
  const result = await migrateLegacyAppBranchDirs();
  if (result.migratedApps > 0 || result.errors.length > 0) logResult('flat apps', result);
}

/** Before any page can reach the main process: whatever is stored first ends this for good. */
export async function migrateAppRights(): Promise<void> {
  if (!getAppPermissions().isOfEarlierVersion) return;
  await (await import('./earlier-rights.ts')).allowRightsOfEarlierApps();
}

/** Gives every flat or half-converted container its two copies. One failure stops no other app. */
export async function migrateLegacyAppBranchDirs() {
  const errors: string[] = [];
  let migratedApps = 0;
  for (const appId of await listAppIds()) {
    try {
      const { layout } = inspectAppLayout(appId);
      if (layout === 'split' || layout === 'empty') continue;
      const { splitContainer } = await import('./split-container.ts');
      if (await withContainerLock(appId, () => splitContainer(appId))) migratedApps++;
    } catch (error) {
      errors.push(`${appId}: ${messageOf(error)}`);
    }
  }
  return { migratedApps, errors };
}
