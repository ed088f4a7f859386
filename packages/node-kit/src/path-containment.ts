import { lstatSync, readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path';

const maxDanglingLinks = 40;

/** Whether `path` is `root` or lies below it, judged by the names alone. */
export function isWithin(root: string, path: string): boolean {
  const fromRoot = relative(root, path);
  return fromRoot !== '..' && !fromRoot.startsWith(`..${sep}`) && !isAbsolute(fromRoot);
}

/**
 * Whether `path` is `root` or lies below it once symbolic links are resolved. Neither has to exist
 * yet. False if that cannot be determined (a link loop, an unreadable folder). The answer describes
 * the disk at this moment, so check right before using the path.
 */
export function isReallyWithin(root: string, path: string): boolean {
  try {
    return isWithin(resolveRealPath(root), resolveRealPath(path));
  } catch {
    return false;
  }
}

/** Like `realpath`, but for a missing file it returns the place where a write would create it. */
export function resolveRealPath(path: string): string {
  return resolveLinks(path, maxDanglingLinks);
}

function resolveLinks(path: string, linksLeft: number): string {
  try {
    return realpathSync.native(path);
  } catch (error) {
    if (!isMissing(error) || dirname(path) === path || linksLeft === 0) throw error;
  }
  const parent = resolveLinks(dirname(path), linksLeft);
  const entry = join(parent, basename(path));
  if (!isLink(entry)) return entry;
  // A write through a dangling link creates its target. The target is not normalized here, because
  // a ".." in it may follow another link.
  const target = readlinkSync(entry);
  return resolveLinks(isAbsolute(target) ? target : `${parent}${sep}${target}`, linksLeft - 1);
}

function isLink(path: string): boolean {
  try {
    return lstatSync(path).isSymbolicLink();
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}

function isMissing(error: unknown): boolean {
  const { code } = error as NodeJS.ErrnoException;
  return code === 'ENOENT' || code === 'ENOTDIR';
}
