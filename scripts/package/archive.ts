// The package for Linux and Windows: one archive that is both the download and the update. Windows
// opens no such archives by itself, so there the download is a ZIP.
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, relative, sep } from 'node:path';
import { archiveName, type Target } from '@kivostrell/desktop-runtime/updates/feed';
import {
  CURRENT_FILE,
  VERSIONS_FOLDER,
} from '@kivostrell/desktop-runtime/updates/versioned-installer';
import { zipSync } from 'fflate';
import { create } from 'tar';
import { writeFeed } from '../release/feeds.ts';
import {
  type Binaries,
  copyLauncher,
  fillProgramFolder,
  hostBinaries,
  PRODUCT,
  type Release,
} from './program-folder.ts';

const launcherOf = (platform: string) => (platform === 'win32' ? 'kivostrell.cmd' : 'kivostrell');
export const LAUNCHER = launcherOf(process.platform);

/** Creates an installation in `outDir` without its program, and returns both their folders. */
export function createInstallation(
  outDir: string,
  version: string,
  platform: string = process.platform,
) {
  const installation = join(outDir, PRODUCT);
  const program = join(installation, VERSIONS_FOLDER, version);
  rmSync(installation, { recursive: true, force: true });
  mkdirSync(program, { recursive: true });
  copyLauncher(launcherOf(platform), join(installation, launcherOf(platform)));
  writeFileSync(join(installation, CURRENT_FILE), `${version}\n`);
  return { installation, program };
}

/** Returns the installation's folder, which runs as it is. */
export async function buildInstallation(
  outDir: string,
  release: Release,
  binaries: Binaries = hostBinaries,
): Promise<string> {
  const { version } = release;
  const { installation, program } = createInstallation(outDir, version, binaries.platform);
  await fillProgramFolder(program, release, binaries);
  return installation;
}

/** Writes the archives and their feed beside the installation. Returns the path of the update's. */
export async function packInstallation(
  installation: string,
  version: string,
  level = 9,
  target: Target = process,
) {
  const cwd = dirname(installation);
  const name = archiveName(PRODUCT, version, target);
  await create({ cwd, file: join(cwd, name), gzip: { level }, portable: true }, [
    basename(installation),
  ]);
  const files = [name];
  if (target.platform === 'win32') {
    const zip = `${PRODUCT}-${version}-windows.zip`;
    writeFileSync(join(cwd, zip), zipFolder(installation));
    files.push(zip);
  }
  await writeFeed(cwd, target.platform, version, files);
  return join(cwd, name);
}

function zipFolder(folder: string): Uint8Array {
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true });
  const files = entries
    .filter((entry) => entry.isFile())
    .map((entry) => {
      const path = join(entry.parentPath, entry.name);
      return [relative(dirname(folder), path).replaceAll(sep, '/'), readFileSync(path)];
    });
  return zipSync(Object.fromEntries(files), { level: 9 });
}
