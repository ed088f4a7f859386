import { readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseEnv } from 'node:util';
import { BundleInstaller } from '@kivostrell/desktop-runtime/updates/bundle-installer';
import { UpdateClient } from '@kivostrell/desktop-runtime/updates/client';
import { VersionedInstaller } from '@kivostrell/desktop-runtime/updates/versioned-installer';
import { fetchThroughProxy } from '@kivostrell/kivoagent/model/proxy';
import { getReleasesBase } from '../core/service-addresses.ts';
import { getAppBundlePath, getShipItCacheFolder, getUpdaterCacheFolder } from './installation.ts';

const programFolder = resolve(fileURLToPath(new URL('../..', import.meta.url)));

export function createUpdateClient(): UpdateClient {
  const bundle = process.platform === 'darwin' && getAppBundlePath();
  const relaunch = { args: process.argv.slice(2), env: withoutReleaseSettings(process.env) };
  return new UpdateClient({
    product: 'KivoStrell',
    baseUrl: getReleasesBase(),
    publicKey: process.env.KIVOSTRELL_UPDATE_KEY,
    cacheFolder: getUpdaterCacheFolder(),
    installer: bundle
      ? new BundleInstaller(bundle, getShipItCacheFolder())
      : new VersionedInstaller(programFolder, relaunch),
    fetch: fetchThroughProxy,
  });
}

/** Inherited, this version's settings would override those of the next. */
function withoutReleaseSettings(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  try {
    const shipped = parseEnv(readFileSync(join(programFolder, 'release.env'), 'utf8'));
    return Object.fromEntries(
      Object.entries(env).filter(([name, value]) => shipped[name] !== value),
    );
  } catch {
    return env;
  }
}
