import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { getAppContainerDir, resolveAppDir } from './app-paths.ts';
import { withContainerLock } from './container-lock.ts';
import { initMeta, META_FILENAME } from './meta.ts';

/** Makes the folder of the app's branch copy, and the app's record when there is none. */
export function ensureAppBranchDir(appId: string): Promise<void> {
  return withContainerLock(appId, async () => {
    await mkdir(resolveAppDir(appId), { recursive: true });
    const containerDir = getAppContainerDir(appId);
    if (!existsSync(join(containerDir, META_FILENAME))) await initMeta(containerDir);
  });
}
