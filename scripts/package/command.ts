// `npm run package`: fills `release/` with this platform's package and its update feeds.
import { cpSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { publicKeyOf } from '@kivostrell/desktop-runtime/updates/signature';
import { messageOf } from '../../contracts/message-of.ts';
import { fetchPortableGit } from '../release/fetch-portable-git.ts';
import { run } from '../run-program.ts';
import { buildInstallation, packInstallation } from './archive.ts';
import { root } from './bundle.ts';
import { buildMacRelease } from './mac.ts';
import { type Release, readProjectVersion } from './program-folder.ts';
import { buildWindowsRelease } from './windows.ts';

const outDir = join(root, 'release');
/** The service addresses to build in, which excludes a developer's model or page server. */
const serviceAddress =
  /^KIVOSTRELL_((?!MODEL_|DEV_)\w+_(URL|API)|SHARE_(PUBLIC_ORIGIN|SUBDOMAIN_MODE|SUBDOMAIN_BASE))$/;

export async function runPackageCommand(): Promise<void> {
  const { env, platform } = process;
  rmSync(outDir, { recursive: true, force: true });
  const release: Release = { version: readProjectVersion(), settings: {} };
  for (const [name, value] of Object.entries(env)) {
    if (!value || !serviceAddress.test(name)) continue;
    console.log(`Built in: ${name}=${value}`);
    release.settings[name] = value;
  }
  if (!env.KIVOSTRELL_UPDATE_URL) {
    console.warn('KIVOSTRELL_UPDATE_URL is not set: this package will not look for updates.');
  }
  if (env.UPDATE_SIGNING_KEY) {
    const key = readFileSync(env.UPDATE_SIGNING_KEY, 'utf8');
    release.settings.KIVOSTRELL_UPDATE_KEY = publicKeyOf(key);
  }
  if (env.KIVOSTRELL_CATALOG_URL) release.catalogDir = fetchCatalog();
  console.log(`Packaging ${release.version} …`);
  if (platform === 'darwin') {
    const signing = { identity: env.MAC_SIGNING_IDENTITY, notaryProfile: env.MAC_NOTARY_PROFILE };
    await buildMacRelease(outDir, release, signing);
  } else {
    await fetchPortableGit(join(root, 'resources', 'git')).catch((error) =>
      console.warn(`The Windows package gets no Git bash: ${messageOf(error)}`),
    );
    await buildWindowsRelease(outDir, release);
    // Last, so that the installation that stays unpacked runs on this machine.
    if (platform === 'linux')
      await packInstallation(await buildInstallation(outDir, release), release.version);
  }
  if (release.catalogDir) rmSync(release.catalogDir, { recursive: true });
  for (const name of readdirSync(outDir)) console.log(join('release', name));
}

/** Into a folder of its own, so that packaging leaves the checkout unchanged. */
function fetchCatalog(): string {
  const folder = join(outDir, 'catalog');
  cpSync(join(root, 'resources', 'catalog-fallback.json'), join(folder, 'catalog-fallback.json'));
  run('node', ['scripts/fetch-catalog.ts', folder]);
  return folder;
}
