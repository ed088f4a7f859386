// The release that a copy of an app began as. The record lies in the copy itself, so every merge,
// discard and restore takes it along, and comparing the copy with it shows whether the user's own
// work is in there.
import { existsSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { readAppV2Manifest } from '../../contracts/package/app-dir-reader.ts';
import {
  RELEASE_FILE,
  type Release,
  type ReleaseRecord,
  readRelease,
} from '../../contracts/package/release.ts';
import { hexDigest } from '../../contracts/package/zip/digest.ts';
import {
  type AppMode,
  CLI_REV_FILENAME,
  getAppContainerDir,
  resolveAppDir,
  resolveAppLogPath,
  resolveInside,
} from '../app-home/app-paths.ts';
import { readTextIfThere } from '../core/read-text.ts';
import { hashAuthoredFiles } from './hash.ts';

/** The copy must hold exactly the release's files, unless their hash is given. */
export async function writeRelease(
  copyDir: string,
  release: Release,
  contentHash?: string,
): Promise<void> {
  const record: ReleaseRecord = {
    ...release,
    contentHash: contentHash ?? (await hashAuthoredFiles(copyDir)),
  };
  await atomicWrite(join(copyDir, RELEASE_FILE), JSON.stringify(record, null, 2));
}

/** For a copy that is made from the first of the given copies that exists, and then changed. */
export async function continueRelease(sources: readonly string[], copyDir: string): Promise<void> {
  const present = sources.find((folder) => existsSync(folder));
  const text = present && (await readTextIfThere(join(present, RELEASE_FILE)));
  // An empty record says that the app began here, and tells it from one from before these records.
  await atomicWrite(join(copyDir, RELEASE_FILE), text || '{}');
}

/** Whether the copy holds anything that no release has, so that replacing it would cost the user. */
export async function holdsOwnWork(appId: string, mode: AppMode): Promise<boolean> {
  return (await inspectCopy(appId, mode)).hasOwnWork;
}

/** The user's own work that no other package has, although a release does. */
export const isPublishedHere = (copyDir: string) => readRelease(copyDir)?.source === 'publish';

/** The hash is undefined if the copy is missing or empty. */
export async function inspectCopy(
  appId: string,
  mode: AppMode,
): Promise<{ contentHash: string | undefined; hasOwnWork: boolean }> {
  const copyDir = resolveAppDir(appId, mode);
  const contentHash = await hashAuthoredFiles(copyDir);
  const release = readRelease(copyDir);
  if (!contentHash) return { contentHash, hasOwnWork: false };
  if (release) return { contentHash, hasOwnWork: release.contentHash !== contentHash };
  // Only a v2 package can show that an app from before these records came from one.
  const isUnknown = existsSync(join(copyDir, RELEASE_FILE)) || !readAppV2Manifest(copyDir);
  const hasOwnWork =
    isUnknown || (await wasEditedHere(appId)) || (await differsFromItsPackage(copyDir));
  return { contentHash, hasOwnWork };
}

/** Whether an agent has ever changed the app on this device. Merges and installs don't reset it. */
export async function wasEditedHere(appId: string): Promise<boolean> {
  const log = statSync(resolveAppLogPath(appId, 'rev-log'), { throwIfNoEntry: false });
  // Edits through the CLI bridge bypass the revision log and only raise this counter.
  const cliRev = await readTextIfThere(join(getAppContainerDir(appId), CLI_REV_FILENAME));
  return Boolean(log?.size) || Number(cliRev) > 0;
}

/**
 * Edits in the main chat leave the manifest's file list as the package brought it. Only a manifest
 * that was written anew has none.
 */
export async function differsFromItsPackage(copyDir: string): Promise<boolean> {
  const manifest = readAppV2Manifest(copyDir);
  if (manifest && !Array.isArray(manifest.entries)) return true;
  for (const { path, sha256 } of manifest?.entries ?? []) {
    const bytes = await readFile(resolveInside(copyDir, path) ?? '').catch(() => undefined);
    if (!bytes || (await hexDigest(bytes)) !== sha256) return true;
  }
  return false;
}
