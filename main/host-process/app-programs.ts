// Turns the name of a program into the file to run. The manifest's `binaries` list is the only
// authority, and each entry has exactly one source.
import { chmodSync, existsSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { programFileNames } from '@kivostrell/node-kit/windows-programs';
import type { ManifestBinary, ManifestRuntime } from '../../contracts/manifest/types.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord, ownValue } from '../../contracts/records.ts';
import { readServedManifest, resolveServedFolder } from '../app-content/served-folder.ts';
import { appFilesDir } from '../app-home/app-files-dir.ts';
import { originalIdOf } from '../app-home/trial-copies.ts';
import { userToolFolders } from './environment.ts';
import { findAppDownload, installAppDownload } from './managed/app-downloads.ts';
import { InstallError } from './managed/install-error.ts';
import { installRuntime, useRuntime } from './managed/runtimes.ts';
import { installTool, useTool } from './managed/tools.ts';
import { ProgramError } from './program-error.ts';

export interface ResolvedProgram {
  command: string;
  source: ManifestBinary['source'];
  /** Of a managed runtime; it belongs at the front of the program's PATH. */
  binDir?: string;
}

export interface ResolveOptions {
  /** Which missing programs are downloaded: `shared` (the default) means runtimes and tools. */
  installs?: 'none' | 'shared' | 'all';
  signal?: AbortSignal;
}

export interface DeclaringApp {
  appId: string;
  /** Where its programs run. */
  filesDir: string;
  folder: string;
  /** Unvalidated: the agent or the user may have edited it since the install. */
  manifest: Record<string, unknown>;
}

const installHints: Readonly<Record<string, (name: string) => string>> = {
  darwin: (name) => `Try \`brew install ${name}\` or download from the project website.`,
  linux: (name) => `Try \`apt install ${name}\` / \`dnf install ${name}\` (varies by distro).`,
  win32: (name) => `Try \`winget install ${name}\` or download the official Windows installer.`,
};

export function readDeclaringApp(appId: string): DeclaringApp {
  const folder = resolveServedFolder(appId);
  // A trial copy shares the downloads of its app, but not the files.
  const app = { appId: originalIdOf(appId), filesDir: appFilesDir(appId) };
  return { ...app, folder, manifest: readServedManifest(folder) ?? {} };
}

export const declaredBinaries = ({ manifest }: DeclaringApp) =>
  recordsOf<ManifestBinary>(manifest.binaries);

/** Throws a `ProgramError`. */
export async function resolveProgram(
  app: DeclaringApp,
  name: string,
  options: ResolveOptions = {},
): Promise<ResolvedProgram> {
  const binaries = declaredBinaries(app);
  const binary = binaries.find((one) => one.name === name);
  if (!binary) {
    const names = JSON.stringify(binaries.map((one) => one.name));
    const message = `"${name}" is not in the manifest's binaries. Declared names: ${names}`;
    throw new ProgramError('NOT_DECLARED', message);
  }
  if (/[/\\]/.test(name)) throw invalid(`"${name}" is a path, not the name of a binary`);
  try {
    return { source: binary.source, ...(await locate(app, binary, options)) };
  } catch (error) {
    if (!(error instanceof InstallError)) throw error;
    throw new ProgramError('INSTALL_REQUIRED', error.message, error.code);
  }
}

async function locate(app: DeclaringApp, binary: ManifestBinary, options: ResolveOptions) {
  const { appId } = app;
  const { installs = 'shared', signal } = options;
  switch (binary.source) {
    case 'system':
      return { command: findSystemProgram(binary.name) };
    case 'sidecar':
      return { command: findSidecar(app.folder, binary.path) };
    case 'runtime_download': {
      const command = await findOrInstall(
        `download ${binary.download_url}`,
        () => findAppDownload(appId, binary),
        installs === 'all' && (() => installAppDownload(appId, binary, signal)),
      );
      return { command };
    }
    case 'managed_tool': {
      const wanted = { tool: binary.tool ?? binary.name, version: binary.version };
      const command = await findOrInstall(
        `managed tool ${wanted.tool}`,
        () => useTool(appId, wanted),
        installs !== 'none' && (() => installTool(appId, wanted, signal)),
      );
      return { command };
    }
    case 'managed_runtime': {
      const runtimes = recordsOf<ManifestRuntime>(app.manifest.runtimes);
      const wanted = runtimes.find(({ kind }) => kind === binary.runtime);
      if (!wanted)
        throw invalid(`The runtime of "${binary.name}" is not in the manifest's runtimes`);
      const binDir = await findOrInstall(
        `runtime ${wanted.kind}@${wanted.version}`,
        () => useRuntime(appId, wanted),
        installs !== 'none' && (() => installRuntime(appId, wanted, signal)),
      );
      return { command: findInRuntime(binDir, binary.name), binDir };
    }
    default:
      throw invalid('A binary has an unknown source');
  }
}

async function findOrInstall(
  label: string,
  find: () => Promise<string | undefined>,
  install: false | (() => Promise<void>),
): Promise<string> {
  const found = (await find()) ?? (install && (await install().then(find)));
  if (found) return found;
  const hint = 'Call ensureRuntime with this command first.';
  throw new ProgramError('INSTALL_REQUIRED', `The ${label} is not installed.`, hint);
}

function findSystemProgram(name: string): string {
  const found = userToolFolders()
    .flatMap((folder) => programFileNames(name).map((file) => join(folder, file)))
    .find((path) => existsSync(path));
  if (found) return found;
  if (name === 'node') return process.execPath;
  const hint =
    ownValue(installHints, process.platform)?.(name) ??
    `Install ${name} via your platform's package manager.`;
  throw new ProgramError('NOT_FOUND', `"${name}" was not found in PATH.`, hint);
}

function findSidecar(folder: string, path: unknown): string {
  if (typeof path !== 'string' || !path) throw invalid('A sidecar binary has no path');
  const file = resolve(folder, path);
  if (!isReallyWithin(folder, file)) throw invalid(`Sidecar "${path}" resolves outside appRoot`);
  if (!existsSync(file)) {
    throw new ProgramError('SIDECAR_MISSING', `"${path}" is missing; please re-install the app.`);
  }
  makeExecutable(file);
  return file;
}

/** An agent's file tools and packages made on Windows don't set the executable bit. */
function makeExecutable(file: string): void {
  const { mode } = statSync(file);
  if (mode & 0o100) return;
  try {
    chmodSync(file, mode | 0o100);
  } catch (error) {
    console.warn(`[host-process] ${file} can't be made executable: ${messageOf(error)}`);
  }
}

function findInRuntime(binDir: string, name: string): string {
  const files = programFileNames(name).map((file) => join(binDir, file));
  const found = files.find((file) => existsSync(file));
  if (found) return found;
  throw new ProgramError('NOT_FOUND', `${files[0]} is missing. Runtime install may be incomplete.`);
}

const invalid = (message: string) => new ProgramError('INVALID_MANIFEST', message);

const recordsOf = <T>(list: unknown) => (Array.isArray(list) ? list.filter(isRecord) : []) as T[];
