// Which paths the shell page may open, read and write. Without this gate its channels would reach
// every file of the person's account.
import { realpathSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join, resolve, sep } from 'node:path';
import { getAppsRoot } from '../app-home/app-paths.ts';
import { getUserDataDir } from '../core/paths.ts';

/** Where files go that the shell hands over as bytes to be opened. */
export const getTemporaryFilesFolder = () => join(tmpdir(), 'kivostrell-files');

const approved = new Set<string>();

/** For paths that a person chose in a dialog. Holds until the program ends. */
export function approvePath(path: string): void {
  approved.add(resolve(path));
}

/** Whether the path may be written: only what a person chose. */
export function isPathApproved(path: string): boolean {
  return typeof path === 'string' && path !== '' && approved.has(resolve(path));
}

/** Whether the path may be read, opened and shown. Links count as what they lead to. */
export function isAllowedPath(path: string): boolean {
  if (typeof path !== 'string' || path === '') return false;
  if (isPathApproved(path)) return true;
  const real = followLinks(resolve(path));
  const own = [getTemporaryFilesFolder(), join(getUserDataDir(), 'kivoagent'), getAppsRoot()];
  if (own.some((root) => real === followLinks(root) || isBelow(real, root))) return true;
  return ['Desktop', 'Downloads', 'Documents'].some((name) => isBelow(real, join(homedir(), name)));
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
