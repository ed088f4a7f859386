// Fills the folder of one version: Node, the bundled programs, pages, resources and libraries.
import { cpSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Target } from '@kivostrell/desktop-runtime/updates/feed';
import { startScriptName } from '@kivostrell/desktop-runtime/updates/versioned-installer';
import { buildIfChanged, copyOutput } from '../build/builder.ts';
import { buildSteps } from '../build/steps.ts';
import { bundlePrograms, root } from './bundle.ts';
import { copyLibraries } from './libraries.ts';
import { collectLicenses } from './licenses.ts';

export const PRODUCT = 'KivoStrell';

export interface Release {
  version: string;
  /** Defaults for the program's environment: the addresses of our services. */
  settings: Record<string, string>;
  /** Holds a fresh provider catalog and its logos. */
  catalogDir?: string;
}

/** What differs between platforms. */
export interface Binaries extends Target {
  node: string;
  /** The folder whose `node_modules` holds this platform's libraries. */
  project: string;
}

export const hostBinaries: Binaries = {
  platform: process.platform,
  arch: process.arch,
  node: process.execPath,
  project: root,
};

export const readProjectVersion = (): string =>
  JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')).version;

export const copyLauncher = (name: string, target: string) =>
  cpSync(join(import.meta.dirname, 'launchers', name), target);

export async function fillProgramFolder(folder: string, release: Release, binaries: Binaries) {
  const { platform, arch } = binaries;
  const copy = (path: string, filter = (_source: string) => true) =>
    cpSync(join(root, path), join(folder, path), { recursive: true, dereference: true, filter });

  const { assets, libraries } = await bundlePrograms(folder);
  // Replaced below, and narrowed to one platform.
  for (const asset of assets) if (!['package.json', 'native-bin'].includes(asset)) copy(asset);
  const phoneTools = join('native-bin', `${platform}-${arch}`);
  if (existsSync(join(root, phoneTools))) copy(phoneTools);
  copy('resources', (source) => platform === 'win32' || source !== join(root, 'resources', 'git'));
  if (release.catalogDir)
    cpSync(release.catalogDir, join(folder, 'resources'), { recursive: true });
  await buildIfChanged(buildSteps);
  for (const step of buildSteps) await copyOutput(step, join(root, 'build'), join(folder, 'build'));
  const packages = copyLibraries(libraries, binaries.project, folder, binaries);
  cpSync(binaries.node, join(folder, 'bin', platform === 'win32' ? 'node.exe' : 'node'));
  copyLauncher(startScriptName(platform), join(folder, startScriptName(platform)));

  const writeJson = (name: string, value: object) =>
    writeFileSync(join(folder, name), `${JSON.stringify(value, null, 2)}\n`);
  writeJson('package.json', { name: 'kivostrell', version: release.version, type: 'module' });
  writeJson('runtime-manifest.json', { generatedAt: new Date().toISOString(), packages });
  writeFileSync(join(folder, 'LICENSES.txt'), collectLicenses(root));
  const settings = Object.entries(release.settings).map(([name, value]) => `${name}="${value}"\n`);
  writeFileSync(join(folder, 'release.env'), settings.join(''));
}
