import { mkdir, readFile, rm } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { MAX_PAGE_BYTES } from '../../contracts/limits.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { ensureAppBranchDir, restoreMissingBranch } from '../app-branch/ensure-branch.ts';
import { getAppContainerDir, resolveAppDir, sanitizeAppId } from '../app-home/app-paths.ts';
import { fsyncDir } from '../app-home/atomic-mv.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import type { AppSeqAllocator } from '../logs/sequence.ts';
import { applyBatch, settleBatch } from './batch.ts';
import { FileBrokerError, ioError, step } from './failure.ts';
import { removeEmptyFolders, removeLeftovers } from './leftovers.ts';
import {
  commitRevision,
  type FileChange,
  readAppRevWithDualValidation,
  readRevMeta,
  writeChange,
} from './revision.ts';
import {
  existingFiles,
  type FileWrite,
  isProtected,
  kindOf,
  loggedPath,
  planBatch,
  refuseEscapingLinks,
  targetPath,
} from './targets.ts';

/**
 * Changes files in an app's branch copy. Every change names the revision it is based on and creates
 * the next one. Failures are `FileBrokerError`s.
 */
export class DesktopFileBroker {
  private readonly allocator: AppSeqAllocator;
  private readonly startedAt = Date.now();
  /** Containers already cleaned of temporary files from earlier processes. */
  private readonly swept = new Set<string>();

  constructor(allocator: AppSeqAllocator) {
    this.allocator = allocator;
  }

  getAppRev(appId: string): Promise<number> {
    return this.exclusively(appId, readAppRevWithDualValidation);
  }

  writeAppFile(change: {
    appId: string;
    relativePath: string;
    content: string;
    expectedAppRev: number;
  }): Promise<{ newAppRev: number; bytesWritten: number }> {
    const { appId, relativePath, content, expectedAppRev } = change;
    return this.exclusively(appId, async (id) => {
      const bytes = Buffer.byteLength(content);
      if (bytes > MAX_PAGE_BYTES) {
        throw new FileBrokerError(
          'size_exceeded',
          `Write rejected: ${bytes} bytes exceeds ${MAX_PAGE_BYTES} limit`,
        );
      }
      const path = targetPath(id, relativePath);
      if (!path) {
        throw new FileBrokerError(
          'path_denied',
          `Write rejected: relativePath "${relativePath}" escapes app dir or is invalid`,
        );
      }
      console.log(`[file-broker:write] ${relativePath} → ${path} (appId=${id})`);
      const appRev = await requireRev(id, expectedAppRev);
      await ensureAppBranchDir(id);
      refuseEscapingLinks(id, { writes: [{ relativePath, path }] });
      const madeFolder = await step('Failed to create parent dir', () =>
        mkdir(dirname(path), { recursive: true }),
      );
      await step('Atomic write failed', () => atomicWrite(path, content)).catch(async (error) => {
        if (madeFolder) await removeEmptyFolders(madeFolder);
        throw error;
      });
      const newAppRev = appRev + 1;
      await step('Failed to commit rev metadata', () =>
        this.commit(id, newAppRev, [writeChange(loggedPath(relativePath), content)], [path]),
      );
      return { newAppRev, bytesWritten: bytes };
    });
  }

  deleteAppFile(change: {
    appId: string;
    relativePath: string;
    expectedAppRev: number;
  }): Promise<{ newAppRev: number }> {
    const { appId, relativePath, expectedAppRev } = change;
    return this.exclusively(appId, async (id) => {
      const file = loggedPath(relativePath);
      if (isProtected(relativePath)) {
        throw new FileBrokerError(
          'protected_file',
          `Cannot delete protected file: ${file}. Only the user can delete an app: by a right click on it.`,
        );
      }
      const path = targetPath(id, relativePath);
      if (!path) {
        throw new FileBrokerError(
          'path_denied',
          `Delete rejected: relativePath "${relativePath}" escapes app dir or is invalid`,
        );
      }
      const appRev = await requireRev(id, expectedAppRev);
      await restoreMissingBranch(id);
      refuseEscapingLinks(id, { deletes: [{ relativePath, path }] });
      if ((await kindOf(path)) === 'none') {
        throw new FileBrokerError('not_found', `File not found: ${relativePath}`);
      }
      await step('Delete failed', () => rm(path));
      const newAppRev = appRev + 1;
      await step('Failed to commit rev metadata', () =>
        this.commit(id, newAppRev, [{ action: 'delete', file }], [path]),
      );
      return { newAppRev };
    });
  }

  /** Applies all changes atomically as one revision. Missing files in `deletes` are skipped. */
  writeMultiple(change: {
    appId: string;
    expectedAppRev: number;
    writes: readonly FileWrite[];
    deletes?: readonly string[];
    /** Informational only; not stored. */
    aiSummary?: string;
  }): Promise<{ newAppRev: number; writtenPaths: string[]; deletedPaths: string[] }> {
    const { appId, expectedAppRev, writes, deletes = [] } = change;
    return this.exclusively(appId, async (id) => {
      const plan = planBatch(id, writes, deletes);
      const appRev = await requireRev(id, expectedAppRev, 'writeMultiple: expected');
      await ensureAppBranchDir(id);
      refuseEscapingLinks(id, plan);
      const present = await existingFiles(plan);
      const deleted = plan.deletes.filter(({ path }) => present.has(path));
      const result = {
        writtenPaths: plan.writes.map(({ relativePath }) => relativePath),
        deletedPaths: deleted.map(({ relativePath }) => relativePath),
      };
      if (plan.writes.length + deleted.length === 0) return { newAppRev: appRev, ...result };

      const newAppRev = appRev + 1;
      const changes: FileChange[] = [
        ...plan.writes.map((write) => writeChange(loggedPath(write.relativePath), write.content)),
        ...result.deletedPaths.map(
          (path) => ({ action: 'delete', file: loggedPath(path) }) as const,
        ),
      ];
      const paths = [...plan.writes, ...deleted].map(({ path }) => path);
      const copyDir = resolveAppDir(id);
      await applyBatch(
        {
          copyDir,
          appRev: newAppRev,
          writes: plan.writes.map(({ path, content }) => ({
            path: relative(copyDir, path),
            content,
          })),
          deletes: deleted.map(({ path }) => relative(copyDir, path)),
        },
        () => this.commit(id, newAppRev, changes, paths),
      );
      console.log(
        `[file-broker:writeMultiple] appId=${id} rev ${appRev}→${newAppRev} writes=${writes.length} deletes=${deleted.length}`,
      );
      return { newAppRev, ...result };
    });
  }

  /** Records the files restored by a run's rollback; without any, the revision is unchanged. */
  commitRestore(
    appId: string,
    { written, deleted }: { written: readonly string[]; deleted: readonly string[] },
  ): Promise<{ newAppRev: number }> {
    return this.exclusively(appId, async (id) => {
      const appRev = await readAppRevWithDualValidation(id);
      const changes: FileChange[] = [];
      for (const file of written) {
        changes.push(writeChange(file, await readFile(join(resolveAppDir(id), file))));
      }
      for (const file of deleted) changes.push({ action: 'delete', file });
      if (changes.length === 0) return { newAppRev: appRev };
      await this.commit(id, appRev + 1, changes, []);
      return { newAppRev: appRev + 1 };
    });
  }

  /** Cleans up writes that an earlier process left unfinished in the app's files. */
  settle(appId: string): Promise<void> {
    return this.exclusively(appId, async () => {});
  }

  private async exclusively<T>(appId: string, work: (id: string) => Promise<T>): Promise<T> {
    try {
      const id = sanitizeAppId(appId);
      return await withContainerLock(id, async () => {
        await this.settleLeftovers(id);
        return work(id);
      });
    } catch (error) {
      throw error instanceof FileBrokerError ? error : ioError(messageOf(error));
    }
  }

  private async settleLeftovers(id: string): Promise<void> {
    const containerDir = getAppContainerDir(id);
    const copyDir = resolveAppDir(id);
    if (!this.swept.has(containerDir)) {
      const { startedAt } = this;
      await removeLeftovers(containerDir, { startedAt, recursive: false });
      await removeLeftovers(copyDir, { startedAt, recursive: true });
      this.swept.add(containerDir);
    }
    await settleBatch(copyDir, () => readRevMeta(id));
  }

  private async commit(
    id: string,
    appRev: number,
    changes: readonly FileChange[],
    changedPaths: readonly string[],
  ): Promise<void> {
    for (const folder of new Set(changedPaths.map(dirname))) await fsyncDir(folder);
    await commitRevision(this.allocator, id, appRev, changes);
  }
}

/** Use `getFileBroker` for the process-wide instance. */
export function createFileBroker(allocator: AppSeqAllocator): DesktopFileBroker {
  return new DesktopFileBroker(allocator);
}

async function requireRev(id: string, expected: number, start = 'Expected'): Promise<number> {
  const current = await readAppRevWithDualValidation(id);
  if (current === expected) return current;
  throw new FileBrokerError(
    'rev_mismatch',
    `${start} rev ${expected}, current is ${current}`,
    current,
  );
}
