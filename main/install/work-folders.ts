// Where installs keep their unfinished work. Loaded at every start, so it imports little.
import { createHash, randomBytes } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { getAppsRoot } from '../app-home/app-paths.ts';
import { getStagingRoot, getUserDataDir } from '../core/paths.ts';
import { listNames, removeTree } from './file-tree.ts';

export const uniqueSuffix = () => randomBytes(6).toString('hex');

export const cloneForArchivePrefix = '.archive-';

export async function createStagingDir(): Promise<string> {
  const folder = join(getStagingRoot(), stagingPrefix() + uniqueSuffix());
  await mkdir(folder, { recursive: true });
  return folder;
}

/** Only for start-up, while no install is running. */
export async function removeStaleStagingDirs(): Promise<void> {
  for (const name of await listNames(getStagingRoot())) {
    if (name.startsWith(stagingPrefix())) await removeTree(join(getStagingRoot(), name));
  }
  for (const name of await listNames(getSwapsRoot())) {
    if (name.startsWith(cloneForArchivePrefix)) await removeTree(join(getSwapsRoot(), name));
  }
}

/** The root is shared with authoring workspaces and with instances that have other user data. */
function stagingPrefix(): string {
  return `.install-${createHash('sha256').update(getUserDataDir()).digest('hex').slice(0, 8)}-`;
}

/** Beside the apps root: on the same disk, and out of the scanner's sight. */
export function getSwapsRoot(): string {
  return join(dirname(getAppsRoot()), 'app-installs');
}
