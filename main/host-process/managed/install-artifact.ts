// The one way in which a download is installed: verified and unpacked in a staging folder beside
// its destination, then renamed into place. A failure leaves nothing behind.
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { chmod, mkdir, mkdtemp, readdir, rm } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { promisify } from 'node:util';
import { PROGRAM_SCAN_MS, renameWithRetry } from '@kivostrell/node-kit/atomic-write';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { withoutModelKeys } from '../../../contracts/engine/model-keys.ts';
import { computeFileSha256, type DownloadOptions, downloadFile } from './download.ts';
import { failingAs, InstallError } from './install-error.ts';

interface Artifact {
  /** For the errors; the folder's name when absent. */
  name?: string;
  url: string;
  sha256: string;
  /** An archive with one top folder; otherwise the download is the executable itself. */
  isArchive: boolean;
  /** Relative to the installed folder. */
  executable?: string;
  wording?: InstallWording;
}

/** The parts in which the installers' errors differ. */
export interface InstallWording {
  /** Begins the errors. */
  tag: string;
  archive: 'tarball' | 'archive';
  traversal: 'parent-dir traversal' | 'parent traversal';
  refusal: '' | '. Refusing to install.';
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
      await verify(file, { name: basename(folder), ...artifact });
      options.onStage?.('extracting');
      await unpack(artifact, file, content);
      options.signal?.throwIfAborted();
      await removeFolder(folder);
      await renameWithRetry(content, folder, PROGRAM_SCAN_MS);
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

const defaultWording: InstallWording = {
  tag: 'Download refused:',
  archive: 'archive',
  traversal: 'parent traversal',
  refusal: '. Refusing to install.',
};

async function verify(file: string, { name, sha256, wording = defaultWording }: Artifact) {
  const { tag, refusal } = wording;
  const computed = await computeFileSha256(file);
  if (computed === sha256.toLowerCase()) return;
  const digests = `expected ${sha256}, got ${computed}`;
  const message = `${tag} sha256 mismatch for ${name}: ${digests}${refusal}`;
  throw new InstallError('CHECKSUM_FAILED', message);
}

async function unpack(artifact: Artifact, file: string, folder: string) {
  const { isArchive, executable, wording = defaultWording } = artifact;
  if (executable !== undefined && (isAbsolute(executable) || hasParentSegment(executable))) {
    throw new Error(`${wording.tag} executablePath is unsafe: ${executable}`);
  }
  await mkdir(folder);
  if (isArchive) await extract(file, folder, wording);
  if (executable === undefined) return;
  const path = join(folder, executable);
  if (!isArchive) {
    await mkdir(dirname(path), { recursive: true });
    await renameWithRetry(file, path);
  }
  if (!existsSync(path)) {
    throw new Error(`${wording.tag} executable not found after install: ${executable}`);
  }
  await chmod(path, 0o755);
}

/** The system's tar also reads xz, and on Windows zip. It never writes through a symbolic link. */
async function extract(archive: string, folder: string, wording: InstallWording): Promise<void> {
  for (const line of (await tar('-tf', archive)).split('\n')) {
    const name = line.trim();
    const entry = `${wording.tag} ${wording.archive} entry "${name}"`;
    if (isAbsolute(name)) throw new Error(`${entry} is absolute path`);
    if (hasParentSegment(name)) throw new Error(`${entry} contains ${wording.traversal}`);
  }
  await tar('-xf', archive, '-C', folder, '--strip-components=1', '--no-same-owner');
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (entry.isSymbolicLink() && !isReallyWithin(folder, join(entry.parentPath, entry.name))) {
      throw new Error(`${wording.tag} archive link "${entry.name}" leads outside its folder`);
    }
  }
}

const hasParentSegment = (path: string) => path.split(/[/\\]/).includes('..');

/** On Windows the search path may lead to a tar that takes "C:" for the name of a server. */
const tarProgram = () =>
  process.platform === 'win32'
    ? join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'tar.exe')
    : 'tar';

async function tar(...args: string[]): Promise<string> {
  const env = withoutModelKeys(process.env);
  const options = { env, maxBuffer: maxListingBytes, windowsHide: true };
  return (await promisify(execFile)(tarProgram(), args, options)).stdout;
}
