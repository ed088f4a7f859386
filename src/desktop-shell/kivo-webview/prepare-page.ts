import { resolveLocalizedString } from '../../../contracts/locales.ts';
import { isRecord } from '../../../contracts/records.ts';
import { validateSharedLibs } from '../../../contracts/shared-libs/validate-shared-libs.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { buildRevealInjection } from '../../page-scripts/render-animations.ts';
import type { KivoAppManifest } from '../../store/apps/app-entry.ts';
import { resolveCustomLibs } from '../../sync/custom-lib-cache.ts';
import { getDepScriptTags, resolveAndCacheDeps } from '../../sync/dep-cache.ts';
import { requestCustomLibDownload } from '../custom-libraries/library-download.ts';

/**
 * Fetches what the page needs, and returns its address: null if the app has to be shown in its view. A
 * missing library doesn't hold it back.
 */
export async function preparePage(
  html: string,
  manifest: KivoAppManifest,
  signal: AbortSignal,
): Promise<string | null> {
  const { appFrame } = desktopAPI() ?? {};
  if ((await appFrame?.open?.(manifest.id)) === false) return null;
  const [keys] = await Promise.all([
    resolveAndCacheDeps(isRecord(manifest.dependencies) ? manifest.dependencies : {}),
    offerCustomLibraries(manifest, signal),
  ]);
  signal.throwIfAborted();
  const headElements = getDepScriptTags(keys) + buildRevealInjection();
  const address = await appFrame?.prepare?.({
    appId: manifest.id,
    html,
    headElements,
  });
  if (!address) throw new Error('Apps run only in the desktop');
  return address;
}

async function offerCustomLibraries(manifest: KivoAppManifest, signal: AbortSignal) {
  const { custom } = validateSharedLibs(manifest.shared_libs ?? []);
  const { allCached, needsDownload } = await resolveCustomLibs(custom);
  if (allCached || signal.aborted) return;
  const appName = resolveLocalizedString(manifest.name, 'en') || manifest.id;
  await requestCustomLibDownload({ appId: manifest.id, appName, libs: needsDownload });
}
