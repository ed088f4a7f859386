import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { resolveAppDir } from '../../app-home/app-paths.ts';
import { getAppAgentDir } from '../engine-folders.ts';

/** The path of a file that messages to an app's own agent name as "uploads/…". */
export function findAgentUpload(appId: string, name: string): string | undefined {
  // Older messages name files in the app's folder. The app could have made those links.
  for (const folder of [getAppAgentDir(appId), resolveAppDir(appId)]) {
    const path = resolve(folder, name);
    const isUpload = isReallyWithin(join(folder, 'uploads'), path) && isReallyWithin(folder, path);
    if (isUpload && existsSync(path)) return path;
  }
  return undefined;
}
