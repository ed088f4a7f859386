import { join } from 'node:path';
import { getUserDataDir } from '../core/paths.ts';

/**
 * Where an app keeps its own files and runs its processes. It lies outside the app's container, so
 * it survives merges, discards and reinstalls.
 */
export function appFilesDir(appId: string): string {
  return join(getUserDataDir(), 'app-data', appId.replace(/[^A-Za-z0-9_-]/g, '_'), 'files');
}
