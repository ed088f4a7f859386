import { existsSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { getAppContainerDir, sanitizeAppId } from '../app-home/app-paths.ts';
import { stopAppWork } from '../app-home/app-work.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { retryableMv } from '../app-home/win-ebusy-retry.ts';
import { getUserDataDir } from '../core/paths.ts';
import { appLifecyclePorts, type DeletionStep } from './ports.ts';

/** Removes an app with all its copies, logs and data. Throws when its files cannot be removed. */
export async function deleteApp(appId: string): Promise<void> {
  const id = sanitizeAppId(appId);
  const containerDir = getAppContainerDir(id);
  // Move the container away in one rename, so that a crash cannot leave a partial app.
  const deletedDir = join(deletedAppsDir(), `${id}-${Date.now()}`);
  // Running work would keep writing and partly recreate the app.
  await stopAppWork(id);
  await withContainerLock(id, async () => {
    await runSteps(appLifecyclePorts.beforeDelete, id);
    if (!existsSync(containerDir)) return;
    await mkdir(deletedAppsDir(), { recursive: true });
    await retryableMv(containerDir, deletedDir);
  });
  await removeFolder(deletedDir);
  await runSteps(appLifecyclePorts.afterDelete, id);
}

/** Finishes interrupted deletions at start-up. */
export function removeDeletedApps(): Promise<void> {
  return removeFolder(deletedAppsDir());
}

async function removeFolder(path: string): Promise<void> {
  try {
    await rm(path, { recursive: true, force: true, maxRetries: 3 });
  } catch (error) {
    console.warn('[app-delete] files of a deleted app stay for now:', (error as Error).message);
  }
}

async function runSteps(steps: readonly DeletionStep[], appId: string): Promise<void> {
  for (const { name, run } of steps) {
    try {
      await run?.(appId);
    } catch (error) {
      console.warn(`[app-delete] ${name} failed for ${appId}:`, (error as Error).message);
    }
  }
}

function deletedAppsDir(): string {
  return join(getUserDataDir(), 'deleted-apps');
}
