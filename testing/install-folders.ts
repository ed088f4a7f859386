import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { forgetInstalledApps } from './sample-package.ts';
import { useTemporaryUserData } from './user-data.ts';

/** Gives the running test its own user data and staging root, and silences the installer's log. */
export async function useInstallFolders(): Promise<{ userData: string; stagingRoot: string }> {
  const userData = await useTemporaryUserData();
  const stagingRoot = join(userData, 'staging');
  vi.stubEnv('KIVOSTRELL_STAGING_ROOT', stagingRoot);
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'log').mockReturnValue();
  onTestFinished(forgetInstalledApps);
  return { userData, stagingRoot };
}
