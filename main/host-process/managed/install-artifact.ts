// The one way in which a download is installed: verified and unpacked in a staging folder beside
// its destination, then renamed into place. A failure leaves nothing behind.
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { chmod, mkdir, mkdtemp, readdir, rename, rm } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { promisify } from 'node:util';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { withoutModelKeys } from '../../../contracts/engine/model-keys.ts';
import { type DownloadOptions, downloadFile, verifyFile } from './download.ts';
import { failingAs } from './install-error.ts';

interface Artifact {
  url: string;
  sha256: string;
  /** An archive with one top folder; otherwise the download is the executable itself. */
  isArchive: boolean;
  /** Relative to the installed folder. */
  executable?: string;
}

interface InstallOptions extends DownloadOptions {
  onStage?: (stage: 'verifying' | 'extracting') => void;
}

const stagingMark = '.staging-';
const maxListingBytes = 10 * 1024 * 1024;

/** Replaces `folder`. */
export function installArtifact(artifact: Artifact, folder: string, options: InstallOptions = {}) {
  return failingAs('INSTALL_FAILED', async () => {
    await mkdir(dirname(folder), { recursive: true });
    const staging = await mkdtemp(`${folder}${stagingMark}${process.pid}-`);
    try {
      const [file, content] = [join(staging, 'download'), join(staging, 'content')];
      await downloadFile(artifact.url, file, options);
      options.onStage?.('verifying');
      await verifyFile(file, artifact.sha256, basename(folder));
      options.onStage?.('extracting');
      await unpack(artifact, file, content);
      options.signal?.throwIfAborted();
      await removeFolder(folder);
      await rename(content, folder);
    } finally {
      await removeFolder(staging).catch(() => {});
    }
  });
}

/** Removes the staging folders that an earlier run of the desktop left in `parent`. */
export async function removeStaleStaging(parent: string): Promise<void> {
  for (const name of await readdir(parent).catch(() => [])) {
    const isStale = name.includes(stagingMark) && !name.includes(`${stagingMark}${process.pid}-`);
    if (isStale) await removeFolder(join(parent, name));
  }
}

export const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true });

async function unpack({ isArchive, executable }: Artifact, file: string, folder: string) {
  if (executable !== undefined && leadsOutside(executable)) {
    throw new Error(`executablePath is unsafe: ${executable}`);
  }
  await mkdir(folder);
  if (isArchive) await extract(file, folder);
  if (executable === undefined) return;
  const path = join(folder, executable);
  if (!isArchive) {
    await mkdir(dirname(path), { recursive: true });
    await rename(file, path);
  }
  if (!existsSync(path)) throw new Error(`executable not found after install: ${executable}`);
  await chmod(path, 0o755);
}

/** The system's tar also reads xz, and on Windows zip. It never writes through a symbolic link. */
async function extract(archive: string, folder: string): Promise<void> {
  const names = (await tar('-tf', archive)).split('\n').map((name) => name.trim());
  const unsafe = names.find(leadsOutside);
  if (unsafe) throw new Error(`archive entry "${unsafe}" leads outside its folder`);
  await tar('-xf', archive, '-C', folder, '--strip-components=1', '--no-same-owner');
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (entry.isSymbolicLink() && !isReallyWithin(folder, join(entry.parentPath, entry.name))) {
      throw new Error(`archive link "${entry.name}" leads outside its folder`);
    }
  }
}

const leadsOutside = (path: string) => isAbsolute(path) || path.split(/[/\\]/).includes('..');

async function tar(...args: string[]): Promise<string> {
  const env = withoutModelKeys(process.env);
  const options = { env, maxBuffer: maxListingBytes, windowsHide: true };
  return (await promisify(execFile)('tar', args, options)).stdout;
}
