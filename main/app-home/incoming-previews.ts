// A marketplace release that the user previews before installing is unpacked in the app's
// container. While it is registered here, readers show it instead of the installed copies.
import { randomUUID } from 'node:crypto';
import { existsSync, realpathSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { isWithin } from '@kivostrell/node-kit/path-containment';
import { getAppContainerDir, makePreinstallProbeAppId, sanitizeAppId } from './app-paths.ts';

const previews = new Map<string, { folder: string; dataId: string }>();

/** The folder name of one release. */
export function makeIncomingReviewKey(variantId: string, releaseId: string): string {
  return sanitizeKey(`${variantId}-${releaseId}`);
}

export function resolveIncomingReviewDir(appId: string, reviewKey: string): string | null {
  const key = sanitizeKey(reviewKey);
  if (sanitizeAppId(appId) === '' || key === '' || key === '.' || key.startsWith('..')) return null;
  return join(incomingDir(appId), key);
}

export function registerIncomingPreview(appId: string, folder: string): void {
  if (sanitizeAppId(appId) === '' || !isAbsolute(folder)) {
    throw new Error('invalid incoming preview path');
  }
  const realFolder = realpathSync(folder);
  const realParent = realpathSync(incomingDir(appId));
  if (realFolder === realParent || !isWithin(realParent, realFolder)) {
    throw new Error('incoming preview must live under the app incoming directory');
  }
  const dataId = makePreinstallProbeAppId(`review-${randomUUID()}`);
  previews.set(sanitizeAppId(appId), { folder: realFolder, dataId });
}

/**
 * The id that the app's page acts under. A preview is another publisher's code, so it runs like a
 * package on trial: without the app's data, secrets and permissions.
 */
export function resolveDataId(appId: string): string {
  return (resolveIncomingPreview(appId) && previews.get(sanitizeAppId(appId))?.dataId) || appId;
}

/** Takes the app's id or the preview's data id. */
export function resolveIncomingPreview(appId: string): string | null {
  const { folder } =
    previews.get(sanitizeAppId(appId)) ??
    previews.values().find(({ dataId }) => dataId === appId) ??
    {};
  if (folder === undefined) return null;
  if (existsSync(join(folder, 'index.html'))) return folder;
  clearIncomingPreview(appId);
  return null;
}

/** Unregisters the preview but keeps its folder. Returns whether there was one. */
export function clearIncomingPreview(appId: string): boolean {
  return previews.delete(sanitizeAppId(appId));
}

function incomingDir(appId: string): string {
  return join(getAppContainerDir(appId), 'incoming');
}

function sanitizeKey(key: string): string {
  return key.replace(/[^A-Za-z0-9._-]/g, '_').slice(0, 160);
}
