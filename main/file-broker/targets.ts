// Resolves and validates the target paths of changes to an app's branch copy.
import { lstat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { MAX_PAGE_BYTES } from '../../contracts/limits.ts';
import { resolveAppDir, resolveAppFilePath, sanitizeRelativePath } from '../app-home/app-paths.ts';
import { FileBrokerError } from './failure.ts';

/** At the top of the copy; may be written, never deleted. */
const PROTECTED_FILES: ReadonlySet<string> = new Set(['kivo.json', 'manifest.json']);

export interface FileWrite {
  relativePath: string;
  content: string;
}

interface Target {
  /** As the caller gave it. */
  relativePath: string;
  path: string;
}

interface BatchPlan {
  writes: (Target & { content: string })[];
  deletes: Target[];
}

/** Undefined for a path that leaves the copy or names the copy itself. */
export function targetPath(appId: string, relativePath: string): string | undefined {
  const path = resolveAppFilePath(appId, relativePath);
  return path === resolveAppDir(appId) ? undefined : path;
}

/**
 * Throws if a symbolic link takes a target out of the branch copy. Call it once that copy exists:
 * restoring it from the stable copy brings links along.
 */
export function refuseEscapingLinks(
  appId: string,
  { writes = [], deletes = [] }: { writes?: readonly Target[]; deletes?: readonly Target[] },
): void {
  const copyDir = resolveAppDir(appId);
  const escaping =
    writes.find(({ path }) => !isReallyWithin(copyDir, path)) ??
    // Deleting a link leaves its target alone, so only the parent folder matters.
    deletes.find(({ path }) => !isReallyWithin(copyDir, dirname(path)));
  if (!escaping) return;
  throw new FileBrokerError(
    'path_denied',
    `"${escaping.relativePath}" escapes app dir through a symbolic link`,
  );
}

/** The path as the revision log names it. */
export function loggedPath(relativePath: string): string {
  return relativePath.replaceAll('\\', '/').replace(/^\/+/, '');
}

export function isProtected(relativePath: string): boolean {
  const path = sanitizeRelativePath(loggedPath(relativePath));
  return path !== undefined && PROTECTED_FILES.has(sameFileKey(path));
}

/** Validates the requested paths without accessing the disk. */
export function planBatch(
  appId: string,
  writes: readonly FileWrite[],
  deletes: readonly string[],
): BatchPlan {
  if (writes.length + deletes.length === 0) {
    throw new FileBrokerError('io_error', 'writeMultiple: no writes or deletes provided');
  }
  const taken = new Set<string>();
  const take = (relativePath: string, label: string): Target => {
    const path = targetPath(appId, relativePath);
    if (!path) throw denied(`${label}${relativePath} escapes app dir`);
    const key = sameFileKey(path);
    // A second change to the same file would back up the first one's result as the original.
    if (taken.has(key)) throw denied(`${relativePath} is named twice`);
    taken.add(key);
    return { relativePath, path };
  };
  return {
    writes: writes.map(({ relativePath, content }) => {
      const bytes = Buffer.byteLength(content);
      if (bytes > MAX_PAGE_BYTES) {
        throw new FileBrokerError(
          'size_exceeded',
          `writeMultiple: ${relativePath} ${bytes}b > ${MAX_PAGE_BYTES}`,
        );
      }
      return { ...take(relativePath, ''), content };
    }),
    deletes: deletes.map((relativePath) => {
      if (isProtected(relativePath)) {
        throw new FileBrokerError(
          'protected_file',
          `writeMultiple: cannot delete protected file ${loggedPath(relativePath)}`,
        );
      }
      return take(relativePath, 'delete ');
    }),
  };
}

/** The targets that exist. Throws for a folder, which a batch may neither replace nor delete. */
export async function existingFiles({ writes, deletes }: BatchPlan): Promise<Set<string>> {
  const existing = new Set<string>();
  for (const { path, relativePath } of [...writes, ...deletes]) {
    const kind = await kindOf(path);
    if (kind === 'folder') throw denied(`${relativePath} is a folder`);
    if (kind === 'file') existing.add(path);
  }
  return existing;
}

export async function kindOf(path: string): Promise<'file' | 'folder' | 'none'> {
  try {
    return (await lstat(path)).isDirectory() ? 'folder' : 'file';
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === 'ENOENT' || code === 'ENOTDIR') return 'none';
    throw error;
  }
}

/** A key that is equal for two paths naming the same file on a case-insensitive file system. */
function sameFileKey(path: string): string {
  return process.platform === 'linux' ? path : path.toLowerCase();
}

function denied(reason: string): FileBrokerError {
  return new FileBrokerError('path_denied', `writeMultiple: ${reason}`);
}
