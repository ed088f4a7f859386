// The package for Linux and Windows: one archive that is both the download and the update.
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { archiveName } from '@kivostrell/desktop-runtime/updates/feed';
import {
  CURRENT_FILE,
  VERSIONS_FOLDER,
} from '@kivostrell/desktop-runtime/updates/versioned-installer';
import { create } from 'tar';
import { writeFeed } from '../release/feeds.ts';
import {
  copyLauncher,
  fillProgramFolder,
  hostBinaries,
  PRODUCT,
  type Release,
} from './program-folder.ts';

export const LAUNCHER = process.platform === 'win32' ? 'kivostrell.cmd' : 'kivostrell';

/** Creates an installation in `outDir` without its program, and returns both their folders. */
export function createInstallation(outDir: string, version: string) {
  const installation = join(outDir, PRODUCT);
  const program = join(installation, VERSIONS_FOLDER, version);
  rmSync(installation, { recursive: true, force: true });
  mkdirSync(program, { recursive: true });
  copyLauncher(LAUNCHER, join(installation, LAUNCHER));
  writeFileSync(join(installation, CURRENT_FILE), `${version}\n`);
  return { installation, program };
}

/** Returns the installation's folder, which runs as it is. */
export async function buildInstallation(outDir: string, release: Release): Promise<string> {
  const { installation, program } = createInstallation(outDir, release.version);
  await fillProgramFolder(program, release, hostBinaries);
  return installation;
}

/** Writes the archive and its feed beside the installation. Returns the archive's path. */
export async function packInstallation(installation: string, version: string, level = 9) {
  const cwd = dirname(installation);
  const name = archiveName(PRODUCT, version, process);
  await create({ cwd, file: join(cwd, name), gzip: { level }, portable: true }, [
    basename(installation),
  ]);
  await writeFeed(cwd, process.platform, version, [name]);
  return join(cwd, name);
}
