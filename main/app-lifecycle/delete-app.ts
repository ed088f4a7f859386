// Deleting moves the container away in one rename, so that a crash cannot leave a partial app. The
// moved folder goes last: while it exists, the next start knows that there is work to finish.
import { existsSync } from 'node:fs';
import { mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { variantOf } from '../../contracts/install/update-state.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { getAppContainerDir, sanitizeAppId, setActiveAppMode } from '../app-home/app-paths.ts';
import { stopAppWork } from '../app-home/app-work.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { keepVisitorData } from '../app-home/visitor-data.ts';
import { retryableMv } from '../app-home/win-ebusy-retry.ts';
import type { DataOwner } from '../app-index/tombstones.ts';
import { getUserDataDir } from '../core/paths.ts';
import { appLifecyclePorts, type DeletionStep } from './ports.ts';

/** Removes an app's copies and logs, but not the data that it saved. Throws if they stay. */
export async function deleteApp(appId: string): Promise<void> {
  const id = sanitizeAppId(appId);
  const deletedDir = join(deletedAppsDir(), `${id}-${Date.now()}`);
  // Running work would keep writing and partly recreate the app.
  await stopAppWork(id, 'delete');
  const isForgotten = await withContainerLock(id, async () => {
    await runSteps(appLifecyclePorts.beforeDelete, id);
    await keepVisitorData(id);
    const variant = variantOf(appLifecyclePorts.findUpdateSource(id));
    const owner = { ...(await findOwner(getAppContainerDir(id))), variant };
    await moveAway(getAppContainerDir(id), deletedDir);
    setActiveAppMode(id, 'branch');
    if (await forget(id, owner)) return true;
    // The user may be deleting apps because the disk is full, and then nothing else can be written.
    for (const name of await readdir(deletedDir).catch(() => [])) {
      await removeFolder(join(deletedDir, name));
    }
    return forget(id, owner);
  });
  if (isForgotten) await removeFolder(deletedDir);
}

/** Finishes the deletions that a crash or an error interrupted. */
export async function removeDeletedApps(): Promise<void> {
  // On a full disk, a deletion couldn't create it.
  await mkdir(deletedAppsDir(), { recursive: true }).catch(() => {});
  for (const name of await readdir(deletedAppsDir()).catch(() => [])) {
    const id = /^(?!\.+-\d+$)(.+)-\d+$/.exec(name)?.[1];
    if (id) {
      await withContainerLock(id, async () => {
        const isReinstalled = existsSync(getAppContainerDir(id));
        if (!isReinstalled) await forget(id, await findOwner(join(deletedAppsDir(), name)));
      });
    }
    await removeFolder(join(deletedAppsDir(), name));
  }
}

async function moveAway(containerDir: string, deletedDir: string): Promise<void> {
  if (!existsSync(containerDir)) return;
  await mkdir(deletedAppsDir(), { recursive: true });
  try {
    await retryableMv(containerDir, deletedDir);
  } catch (error) {
    // If only the flush after the rename failed, the app is gone all the same.
    if (existsSync(containerDir)) throw error;
  }
}

async function findOwner(containerDir: string): Promise<DataOwner> {
  // Loaded late: it compares versions, with a library that the start does not need.
  const { readDataOwner } = await import('../install/same-id.ts');
  return readDataOwner(['branch', 'main'].map((copy) => join(containerDir, copy)));
}

function forget(appId: string, owner: DataOwner): Promise<boolean> {
  const markDeleted = () => appLifecyclePorts.markDeleted(appId, owner);
  const steps = [...appLifecyclePorts.afterDelete, { name: 'tombstone', run: markDeleted }];
  return runSteps(steps, appId);
}

async function removeFolder(path: string): Promise<void> {
  try {
    await rm(path, { recursive: true, force: true, maxRetries: 3 });
  } catch (error) {
    console.warn('[app-delete] files of a deleted app stay for now:', messageOf(error));
  }
}

/** Runs every step, and returns whether all of them succeeded. */
async function runSteps(steps: readonly DeletionStep[], appId: string): Promise<boolean> {
  let hasSucceeded = true;
  for (const { name, run } of steps) {
    try {
      await run(appId);
    } catch (error) {
      hasSucceeded = false;
      console.warn(`[app-delete] ${name} failed for ${appId}:`, messageOf(error));
    }
  }
  return hasSucceeded;
}

function deletedAppsDir(): string {
  return join(getUserDataDir(), 'deleted-apps');
}
