// Replaces several entries of an app's container all or nothing, also across a crash.
//
// The new entries are completed in `new/` of the swap's work folder. Then the journal is written, and
// each entry is renamed: the present one to `old/`, the new one into the container. Deleting the
// journal commits. Until then the swap can be undone by renames alone, so also on a full disk.
import { mkdir, rename, rm, rmdir, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { newestComparableFileMtimeMs } from '../app-branch/hash.ts';
import { exists } from '../app-branch/recovery.ts';
import { getAppContainerDir, getAppsRoot, sanitizeAppId } from '../app-home/app-paths.ts';
import { atomicClone, fsyncDir } from '../app-home/atomic-mv.ts';
import { FileLockedError, retryableMv } from '../app-home/win-ebusy-retry.ts';
import { readTextIfThere } from '../core/read-text.ts';
import { archiveOldVersion } from './archive.ts';
import { attempt } from './failure.ts';
import { flushTree, listNames, removeTree, syncDirContents } from './file-tree.ts';
import type { InstallSnapshot } from './hooks.ts';
import { getSwapsRoot, uniqueSuffix } from './work-folders.ts';

interface SwapJournal {
  appId: string;
  entries: { name: string; existed: boolean }[];
  snapshot?: InstallSnapshot | undefined;
}

const copyNames = ['main', 'branch'];

/** The caller holds the container lock for the whole life of a swap. */
export class ContainerSwap {
  readonly containerName: string;
  /** Where the caller builds the new entries. */
  readonly newDir: string;
  readonly #workDir: string;
  readonly #containerDir: string;
  readonly #journalPath: string;

  private constructor(workDir: string) {
    this.containerName = basename(workDir).replace(/\.\w+$/, '');
    this.newDir = join(workDir, 'new');
    this.#workDir = workDir;
    this.#containerDir = getAppContainerDir(this.containerName);
    this.#journalPath = join(workDir, 'journal.json');
  }

  static async create(appId: string): Promise<ContainerSwap> {
    const swap = new ContainerSwap(
      join(getSwapsRoot(), `${sanitizeAppId(appId)}.${uniqueSuffix()}`),
    );
    for (const name of ['new', 'old', 'undone']) {
      await mkdir(join(swap.#workDir, name), { recursive: true });
    }
    return swap;
  }

  /** The swaps that are running, or that a crash or a failed clean-up left behind. */
  static async list(): Promise<ContainerSwap[]> {
    const names = (await listNames(getSwapsRoot())).filter((name) => /^[^.].*\.\w{12}$/.test(name));
    return names.map((name) => new ContainerSwap(join(getSwapsRoot(), name)));
  }

  /**
   * Swaps in everything in `newDir`, which must be flushed, and takes the `removed` entries out of the
   * container.
   */
  async apply(
    appId: string,
    removed: readonly string[],
    snapshot?: InstallSnapshot,
  ): Promise<void> {
    await mkdir(this.#containerDir, { recursive: true });
    const present = await listNames(this.#containerDir);
    const added = await listNames(this.newDir);
    const entries = [...added, ...removed.filter((name) => present.includes(name))].map((name) => ({
      name,
      existed: present.includes(name),
    }));
    const journal: SwapJournal = { appId, entries, snapshot };
    await atomicWrite(this.#journalPath, JSON.stringify(journal));
    await Promise.all([this.#workDir, getSwapsRoot(), getAppsRoot()].map(fsyncDir));

    for (const { name, existed } of entries) {
      const [target, source] = [join(this.#containerDir, name), join(this.newDir, name)];
      if (existed && !(await moveAside(target, join(this.#workDir, 'old', name)))) {
        await this.#overwriteInPlace(name);
      } else if (added.includes(name)) await retryableMv(source, target);
    }
  }

  /** For a copy that cannot be renamed. Its backup must be complete before it counts as one. */
  async #overwriteInPlace(name: string): Promise<void> {
    console.warn('[install] Windows CWD lock detected, falling back to in-place content sync');
    const [target, backup] = [join(this.#containerDir, name), join(this.#workDir, `copy-${name}`)];
    await atomicClone(target, backup);
    await flushTree(backup);
    await rename(backup, join(this.#workDir, 'old', name));
    await syncDirContents(join(this.newDir, name), target);
    await flushTree(target);
  }

  /** Undefined before `apply` has changed anything, and after `closeJournal`. */
  async readJournal(): Promise<SwapJournal | undefined> {
    const text = await readTextIfThere(this.#journalPath);
    return text === undefined ? undefined : JSON.parse(text);
  }

  /** Restores the container; can be repeated. Returns whether it holds an earlier copy again. */
  async undo({ entries }: SwapJournal): Promise<boolean> {
    for (const { name, existed } of entries.toReversed()) {
      const [target, old] = [join(this.#containerDir, name), join(this.#workDir, 'old', name)];
      if (existed && !(await exists(old))) continue;
      const undone = join(this.#workDir, 'undone', `${name}-${uniqueSuffix()}`);
      if ((await exists(target)) && !(await moveAside(target, undone))) {
        await (existed ? syncDirContents(old, target) : removeTree(target));
      } else if (existed) await retryableMv(old, target);
    }
    return entries.some(({ name, existed }) => existed && copyNames.includes(name));
  }

  /** Makes the container's present state final: the commit, or the end of an undo. */
  async closeJournal(): Promise<void> {
    await rm(this.#journalPath, { force: true });
    await attempt('flushing the journal folder', () => fsyncDir(this.#workDir));
  }

  /** Archives the replaced copies and removes the work folder. The journal must be closed. */
  async dispose(): Promise<void> {
    for (const name of copyNames) {
      await archiveOldVersion(join(this.#workDir, 'old', name), this.containerName);
    }
    for (const copyDir of await this.#listEditedUndoneCopies()) {
      await archiveOldVersion(copyDir, this.containerName);
    }
    await removeTree(this.#workDir);
    // Fails unless the container is empty, which it is after a failed first install.
    await rmdir(this.#containerDir).catch(() => {});
  }

  /** If an undo had to wait for the next start, the user may have worked on the copy it took out. */
  async #listEditedUndoneCopies(): Promise<string[]> {
    const undoneDir = join(this.#workDir, 'undone');
    const edited = [];
    for (const name of await listNames(undoneDir)) {
      if (!copyNames.some((copy) => name.startsWith(copy)) || !(await exists(this.newDir)))
        continue;
      const placedAtMs = (await stat(this.newDir)).mtimeMs;
      const changedAtMs = (await newestComparableFileMtimeMs(join(undoneDir, name))) ?? 0;
      // Cloned files carry rounded times.
      if (changedAtMs > placedAtMs + 1) edited.push(join(undoneDir, name));
    }
    return edited;
  }
}

/** False if the folder cannot be renamed because it is a process's working directory. */
async function moveAside(source: string, target: string): Promise<boolean> {
  try {
    await retryableMv(source, target);
    return true;
  } catch (error) {
    if (isWindowsCwdLock(error) && copyNames.includes(basename(source))) return false;
    throw error;
  }
}

function isWindowsCwdLock(error: unknown): boolean {
  return process.platform === 'win32' && error instanceof FileLockedError;
}
