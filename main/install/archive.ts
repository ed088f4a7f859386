// Keeps every copy that an install replaced, in `app-archives/<app>/<version>`.
import { mkdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { getAppsRoot, sanitizeAppId } from '../app-home/app-paths.ts';
import { atomicClone } from '../app-home/atomic-mv.ts';
import { retryableMv } from '../app-home/win-ebusy-retry.ts';
import { attempt } from './failure.ts';
import { haveSameFiles, listNames, removeTree } from './file-tree.ts';
import { readAnyManifest, textOr } from './package-record.ts';
import { cloneForArchivePrefix, getSwapsRoot, uniqueSuffix } from './work-folders.ts';

/** Further ones of the same version. An agent's deliveries rarely raise it, and would fill the disk. */
const MAX_COPIES_OF_VERSION = 20;

/** Leaves the copy where it is if it is empty or the archive has the same files already. */
export async function archiveOldVersion(copyDir: string, appId: string): Promise<void> {
  if ((await listNames(copyDir)).length === 0) return;
  const archiveDir = archiveDirOf(appId);
  const version = toFolderName(textOr(readAnyManifest(copyDir)?.version, ''));
  const prefix = version || 'unknown';
  const similar = (await listNames(archiveDir)).filter((name) => name.startsWith(prefix));
  for (const name of similar) {
    if (await haveSameFiles(copyDir, join(archiveDir, name), isAuthored)) return;
  }
  const isFree = version !== '' && !similar.includes(version);
  const name = isFree ? version : `${prefix}-${Date.now()}-${basename(copyDir)}`;
  await mkdir(archiveDir, { recursive: true });
  await retryableMv(copyDir, join(archiveDir, name));
  const timeIn = (one: string) => Number(/^-(\d+)-/.exec(one.slice(prefix.length))?.[1] ?? 0);
  const copies = [...similar, name].filter(timeIn).sort((a, b) => timeIn(b) - timeIn(a));
  for (const oldest of copies.slice(MAX_COPIES_OF_VERSION)) {
    await attempt('removing an old archive', () => removeTree(join(archiveDir, oldest)));
  }
}

/** Archives a copy that stays where it is and is about to be overwritten. */
export async function archiveBeforeOverwrite(copyDir: string, appId: string): Promise<void> {
  if ((await listNames(copyDir)).length === 0) return;
  const clone = join(getSwapsRoot(), cloneForArchivePrefix + uniqueSuffix(), 'branch');
  try {
    await mkdir(dirname(clone), { recursive: true });
    await atomicClone(copyDir, clone);
    await archiveOldVersion(clone, appId);
  } finally {
    await removeTree(dirname(clone));
  }
}

export const removeArchive = (appId: string) =>
  rm(archiveDirOf(appId), { recursive: true, force: true });

const archiveDirOf = (appId: string) =>
  join(dirname(getAppsRoot()), 'app-archives', sanitizeAppId(appId));

/** A version may be any text, such as "../x". */
function toFolderName(version: string): string {
  return version
    .slice(0, 64)
    .replace(/[^\w.+-]/g, '_')
    .replace(/^\.|\.$/g, '_');
}

/** The rest is generated at each install and carries its time. */
function isAuthored(path: string): boolean {
  return path !== 'dna.db' && !path.startsWith('.kivoagent/');
}
