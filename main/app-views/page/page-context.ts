// Every load of a page starts afresh, its own reloads included, so each one gets the context again.
import { callSource } from '@kivostrell/desktop-runtime';
import { accentOf } from '../../../contracts/manifest/accent.ts';
import { readAppV2Manifest } from '../../../contracts/package/app-dir-reader.ts';
import { isAddressOfApp } from '../../app-content/address.ts';
import { type AppManifest, resolveServedFolder } from '../../app-content/served-folder.ts';
import { appFilesDir } from '../../app-home/app-files-dir.ts';
import { sendAppStorage } from '../../host-services/app-storage.ts';
import type { KivoAppViewManager } from '../manager.ts';
import type { AppViewEntry } from '../view-entry.ts';
import { buildApplyLocaleScript, buildApplyThemeScript, untilInitialized } from './page-scripts.ts';

/** Lists that the shell's form of a manifest may lack. */
const V2_LISTS = ['binaries', 'runtimes', 'external_roots'];

export function deliverContextOnLoad(manager: KivoAppViewManager, entry: AppViewEntry): void {
  let latestLoad = 0;
  entry.wcSafe.on('loaded', ({ url }) => {
    const load = ++latestLoad;
    // The loading page and the error page get nothing.
    if (!isAddressOfApp(entry.appId, url) || !manager.isCurrent(entry)) return;
    try {
      sendContext(manager, entry);
    } catch (error) {
      console.warn(`[KivoAppView] ${entry.appId} got no context:`, error);
    }
    entry.contextDelivered = sendAppStorage(entry.dataId, {
      isThere: () => load === latestLoad && manager.isCurrent(entry),
      send: (channel, values) => entry.wcSafe.send(channel, values),
    });
  });
}

function sendContext(manager: KivoAppViewManager, entry: AppViewEntry): void {
  const { appId, dataId, wcSafe } = entry;
  const { manifest, locale, theme = null } = manager.contexts.get(appId);
  if (manifest) {
    const manifests = buildRuntimeContextManifest(appId, manifest);
    wcSafe.send('kivo:init', { ...manifests, locale, theme, filesDir: appFilesDir(dataId) });
  }
  const scripts = [
    // Scripts take another way to the page than messages, and could overtake the first one.
    ...(manifest ? [`await ${callSource(untilInitialized)}`] : []),
    buildApplyLocaleScript(locale),
    ...(theme ? [buildApplyThemeScript(appId, theme, accentOf(manifest))] : []),
  ];
  wcSafe.run(`(async () => { ${scripts.join('; ')} })()`, { asUser: true }).catch(() => {});
}

export function buildRuntimeContextManifest(appId: string, recorded: AppManifest) {
  const onDisk = readAppV2Manifest(resolveServedFolder(appId));
  if (!onDisk) return { manifest: recorded };
  const lists = Object.entries(onDisk).filter(
    ([key, value]) => V2_LISTS.includes(key) && Array.isArray(value),
  );
  const manifest = { ...recorded, ...Object.fromEntries(lists) };
  return { manifest, manifestV2: onDisk, rawManifest: onDisk };
}
