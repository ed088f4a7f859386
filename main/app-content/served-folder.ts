import {
  readAppV2Manifest,
  readKivoJson,
  readNormalizedManifest,
} from '../../contracts/package/app-dir-reader.ts';
import { resolveActiveDir } from '../app-home/app-layout.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { resolveIncomingPreview } from '../app-home/incoming-previews.ts';
import { resolveMount } from '../app-home/staging-mounts.ts';
import { findTrialCopy } from '../app-home/trial-copies.ts';

export type AppManifest = Record<string, unknown>;

/** The folder whose files the app's pages see. It may not exist. */
export function resolveServedFolder(appId: string): string {
  const copy = findTrialCopy(appId);
  // Not an incoming preview, which shows another publisher's code.
  if (copy) {
    return copy.isOfBranch ? resolveAppDir(copy.appId) : resolveActiveDir(copy.appId);
  }
  return resolveMount(appId) ?? resolveIncomingPreview(appId) ?? resolveActiveDir(appId);
}

/** Whether the app can be loaded. Waits out a merge, during which its folders are being moved. */
export const hasServedApp = (appId: string): Promise<boolean> =>
  withContainerLock(appId, async () => !!readServedManifest(resolveServedFolder(appId)));

/** The folder that a silent render checks: the one being edited, whichever copy the user sees. */
export function resolveProbedFolder(appId: string): string {
  return resolveMount(appId) ?? resolveAppDir(appId);
}

/** The folder's most complete manifest, unvalidated: version 2 if it has one. */
export function readServedManifest(folder: string): AppManifest | undefined {
  return (
    readAppV2Manifest(folder) ?? readKivoJson(folder)?.manifest ?? readNormalizedManifest(folder)
  );
}
