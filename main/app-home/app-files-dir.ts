import { join } from 'node:path';
import { appFilesPath } from '../../contracts/package/app-id.ts';
import { getUserDataDir } from '../core/paths.ts';
import { findTrialFolder } from './trial-copies.ts';

/**
 * Where an app keeps its own files and runs its processes. It lies outside the app's container, so
 * it survives merges, discards and reinstalls.
 */
export function appFilesDir(appId: string): string {
  const trialFolder = findTrialFolder(appId);
  return trialFolder ? join(trialFolder, 'files') : join(getUserDataDir(), appFilesPath(appId));
}
