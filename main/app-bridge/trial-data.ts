// A package that is test-rendered before its installation must leave nothing behind.
import { rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { appFilesDir } from '../app-home/app-files-dir.ts';
import { getAppDatabases } from '../host-services/app-databases.ts';
import { listAppEntries, removeAppValue } from '../host-services/app-storage.ts';
import type { Caller } from '../ipc/registry.ts';

const watchedFrames = new Set<string>();

export function removeTrialDataWhenGone(appId: string, frame: Caller): void {
  if (watchedFrames.has(frame.frameId)) return;
  watchedFrames.add(frame.frameId);
  frame.onGone(() => {
    watchedFrames.delete(frame.frameId);
    removeTrialData(appId).catch((error) =>
      console.warn(`[app-bridge] data of ${appId} stays behind:`, error),
    );
  });
}

async function removeTrialData(appId: string): Promise<void> {
  await getAppDatabases().close(appId);
  await rm(dirname(appFilesDir(appId)), { recursive: true, force: true, maxRetries: 3 });
  for (const { key } of await listAppEntries(appId, { maxChars: 0 })) {
    await removeAppValue(appId, key);
  }
}
