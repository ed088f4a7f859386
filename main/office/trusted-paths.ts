// Which files an app may name. It receives the content of each, so links are resolved first.
import { tmpdir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import { isReallyWithin, resolveRealPath } from '@kivostrell/node-kit/path-containment';
import { appFilesDir } from '../app-home/app-files-dir.ts';
import { getAppContainerDir, getAppsRoot } from '../app-home/app-paths.ts';
import { getUserDataDir } from '../core/paths.ts';
import { isApprovedForApp } from '../host-services/path-approvals.ts';
import { isDocumentName } from './document-types.ts';

export const getOfficeSessionsRoot = () =>
  join(getUserDataDir(), 'kivooffice-local-assets-sessions');

export interface PathOwner {
  appId: string;
  /** The folders of the app's open office sessions. */
  sessionFolders: string[];
}

const isInAny = (roots: string[], path: string) => roots.some((root) => isReallyWithin(root, path));

export function isOwnPath({ appId, sessionFolders }: PathOwner, path: string): boolean {
  return isInAny([getAppContainerDir(appId), appFilesDir(appId), ...sessionFolders], path);
}

/** For a file that is to be imported into an office session. */
export function resolveTrustedSourcePath(owner: PathOwner, given: string): string {
  const path = resolve(given);
  if (isApprovedForApp(owner.appId, path)) return path;
  if (isInTrustedRoot(owner, resolveRealPath(path))) return path;
  throw new Error(
    'sourcePath import is only allowed from trusted KivoOffice roots or user-authorized picker paths; use base64 import for user-selected files that have not been picked.',
  );
}

function isInTrustedRoot(owner: PathOwner, path: string): boolean {
  // This folder also holds tokens and databases, and may itself lie inside another trusted root.
  if (isReallyWithin(getUserDataDir(), path)) {
    const appDataRoot = resolve(appFilesDir(owner.appId), '..', '..');
    const foldersOfApps = [getAppsRoot(), appDataRoot, getOfficeSessionsRoot()];
    return isDocumentName(path) && (isOwnPath(owner, path) || !isInAny(foldersOfApps, path));
  }
  const configured = (process.env.KIVOOFFICE_TRUSTED_SOURCE_ROOTS ?? '').split(delimiter);
  if (isInAny(configured.map((root) => root.trim()).filter(Boolean), path)) return true;
  // Other programs keep sockets, keys and half-finished work there.
  return isDocumentName(path) && isReallyWithin(tmpdir(), path);
}
