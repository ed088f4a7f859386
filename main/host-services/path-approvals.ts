// Which paths the shell page may open, read and write. Without this gate its channels would reach
// every file of the user's account.
import { realpathSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { join, resolve, sep } from 'node:path';
import { findMovedDocument, findUserFolder } from '@kivostrell/node-kit/user-folders';
import { getAppsRoot } from '../app-home/app-paths.ts';
import { getUserDataDir } from '../core/paths.ts';

/** For each path, the apps for which the user picked it; the shell goes by an empty id. */
const approved = new Map<string, Set<string>>();
const temporaryFolders: string[] = [];

/**
 * Creates a folder that only this user can enter, for a file that the shell wants opened. Its name
 * is random: in a shared temporary folder anyone can plant a link under a predictable one.
 */
export async function createTemporaryFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'kivostrell-files-'));
  temporaryFolders.push(folder);
  return folder;
}

/**
 * For paths that the user picked in a dialog, of an app or of the shell. The approval lasts until the
 * program exits.
 */
export function approvePath(path: string, appId = ''): void {
  const key = resolve(path);
  approved.set(key, new Set(approved.get(key)).add(appId));
}

/** Whether the user picked the path for this very app. */
export function isApprovedForApp(appId: string, path: string): boolean {
  return approved.get(resolve(path))?.has(appId) === true;
}

/** Whether the path may be written: only what the user chose. */
export function isPathApproved(path: string): boolean {
  return typeof path === 'string' && path !== '' && approved.has(resolve(path));
}

/**
 * Where the file is, if it may be read, opened and revealed. Chats store whole paths, which still begin
 * with the old place after everything has been copied to a new computer.
 */
export function findAllowedPath(path: string): string | undefined {
  if (isAllowedPath(path)) return path;
  const moved = findMovedFile(`${path}`);
  return moved !== undefined && isAllowedPath(moved) ? moved : undefined;
}

function findMovedFile(path: string): string | undefined {
  const parts = path.split(/[/\\]/);
  const at = parts.lastIndexOf('kivoagent');
  if (at >= 0) return join(getUserDataDir(), ...parts.slice(at));
  // The agent hands its files over into the user's documents.
  return findMovedDocument(path);
}

/** Symbolic links are resolved first. */
function isAllowedPath(path: string): boolean {
  if (typeof path !== 'string' || path === '') return false;
  if (isPathApproved(path)) return true;
  const real = followLinks(resolve(path));
  const own = [...temporaryFolders, join(getUserDataDir(), 'kivoagent'), getAppsRoot()];
  if (own.some((root) => real === followLinks(root) || isBelow(real, root))) return true;
  const inHome = ['Desktop', 'Downloads', 'Documents', 'Pictures'].map((name) =>
    join(homedir(), name),
  );
  const ofUser = (['desktop', 'downloads', 'documents', 'pictures'] as const).map(findUserFolder);
  return [...inHome, ...ofUser].some((root) => isBelow(real, root));
}

function isBelow(path: string, root: string): boolean {
  return path.startsWith(followLinks(root) + sep);
}

function followLinks(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}
