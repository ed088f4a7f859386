// An installation on Linux or Windows holds whole versions side by side:
//   <launcher>          starts the version that `current` names
//   current             one line of text
//   versions/<version>/
// An update adds a folder and then replaces `current`, each in one rename. So whenever it is
// interrupted, one complete version starts.
import { execFile } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { mkdtemp, open, readdir, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { promisify } from 'node:util';
import {
  PROGRAM_SCAN_MS,
  renameWithRetry,
  renameWithRetrySync,
} from '@kivostrell/node-kit/atomic-write';
import { systemTools } from '@kivostrell/node-kit/system-tools';
import semver from 'semver';
import { extract } from 'tar';
import type { DownloadedUpdate, Installer } from './client.ts';

export const CURRENT_FILE = 'current';
export const VERSIONS_FOLDER = 'versions';
/** In each version's folder. */
export const startScriptName = (platform: string) => (platform === 'win32' ? 'start.cmd' : 'start');

const SCRATCH_PREFIX = '.scratch-';
const SYNC_BATCH = 32;

export interface Relaunch {
  args: readonly string[];
  env: NodeJS.ProcessEnv;
}

export class VersionedInstaller implements Installer {
  readonly #versions: string;
  readonly #runningVersion: string;
  readonly #currentFile: string;
  readonly #relaunch: Relaunch;

  /** `programFolder` is the running version's folder. */
  constructor(programFolder: string, relaunch: Relaunch) {
    this.#versions = dirname(programFolder);
    this.#runningVersion = basename(programFolder);
    this.#currentFile = join(dirname(this.#versions), CURRENT_FILE);
    this.#relaunch = relaunch;
  }

  async stage(file: string, version: string): Promise<string> {
    const folder = join(this.#versions, version);
    // Another instance has installed it already, and may be running it.
    if (this.#readCurrent() === version) return folder;
    await this.#inScratchFolder(async (scratch) => {
      await extract({ file, cwd: scratch, strip: 1, strict: true, preserveOwner: false });
      const unpacked = join(scratch, VERSIONS_FOLDER, version);
      requireProgram(unpacked);
      await assertRuns(unpacked);
      await flushFiles(unpacked);
      if (existsSync(folder)) await renameWithRetry(folder, join(scratch, 'replaced'));
      await renameWithRetry(unpacked, folder, PROGRAM_SCAN_MS);
    });
    return folder;
  }

  install({ version, folder }: DownloadedUpdate, { relaunches }: { relaunches: boolean }): void {
    requireProgram(folder);
    const next = `${this.#currentFile}.next`;
    writeFileSync(next, `${version}\n`, { flush: true });
    renameWithRetrySync(next, this.#currentFile);
    if (relaunches) this.relaunch();
  }

  relaunch(): void {
    const { args, env } = this.#relaunch;
    const script = join(this.#versions, this.#readCurrent(), startScriptName(process.platform));
    if (process.platform !== 'win32') systemTools.startDetached(script, args, env);
    else systemTools.startDetached('cmd.exe', ['/d', '/c', 'call', script, ...args], env);
  }

  /** The previous version stays: its servers may still be running, and the user can go back to it. */
  async removeLeftovers(): Promise<void> {
    const current = this.#readCurrent();
    const names = await readdir(this.#versions);
    const older = names.filter(
      (name) => semver.valid(name) && semver.lt(name, this.#runningVersion) && name !== current,
    );
    for (const name of names.filter((one) => one.startsWith(SCRATCH_PREFIX))) {
      await rm(join(this.#versions, name), { recursive: true, force: true });
    }
    for (const name of semver.rsort(older).slice(1)) {
      await this.#inScratchFolder((scratch) =>
        rename(join(this.#versions, name), join(scratch, name)),
      );
    }
  }

  #readCurrent(): string {
    return readFileSync(this.#currentFile, 'utf8').trim();
  }

  async #inScratchFolder(work: (folder: string) => Promise<void>): Promise<void> {
    const scratch = await mkdtemp(join(this.#versions, SCRATCH_PREFIX));
    try {
      await work(scratch);
    } finally {
      await rm(scratch, { recursive: true, force: true, maxRetries: 3 });
    }
  }
}

function requireProgram(folder: string): void {
  if (existsSync(join(folder, startScriptName(process.platform)))) return;
  throw new Error(`the update does not contain version ${basename(folder)}`);
}

/** A version that is made for a newer system would leave the user without a program. */
async function assertRuns(folder: string): Promise<void> {
  const node = join(folder, 'bin', process.platform === 'win32' ? 'node.exe' : 'node');
  await promisify(execFile)(node, ['--version'], { windowsHide: true });
}

/** Without this, a power cut after the switch could leave the new version with empty files. */
async function flushFiles(folder: string): Promise<void> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile());
  while (files.length > 0) {
    await Promise.all(
      files.splice(0, SYNC_BATCH).map(async ({ parentPath, name }) => {
        // Windows flushes only what is open for writing.
        const file = await open(join(parentPath, name), process.platform === 'win32' ? 'r+' : 'r');
        await file.sync().finally(() => file.close());
      }),
    );
  }
}
