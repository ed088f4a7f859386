// The Windows release, built on any system.
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { buildInstallation, packInstallation } from './archive.ts';
import { fetchBinaries } from './fetch-binaries.ts';
import { hostBinaries, type Release } from './program-folder.ts';

export const windowsTarget = { platform: 'win32', arch: 'x64' };

export async function buildWindowsRelease(outDir: string, release: Release): Promise<void> {
  const project = join(outDir, 'libraries');
  const isWindows = process.platform === 'win32';
  const binaries = isWindows ? hostBinaries : await fetchBinaries(project, windowsTarget);
  const installation = await buildInstallation(outDir, release, binaries);
  rmSync(project, { recursive: true, force: true });
  await packInstallation(installation, release.version, 9, windowsTarget);
}
