// The installed apps as the marketplace page sees them, and its import of a package file.
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import {
  resolveLocalizedString,
  toEngineLocale,
  withTranslations,
} from '../../contracts/locales.ts';
import type {
  InstalledMarketplaceApp,
  PublishableApp,
} from '../../contracts/marketplace/web-bridge.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { readAppV2Manifest } from '../../contracts/package/app-dir-reader.ts';
import { readRelease } from '../../contracts/package/release.ts';
import { isV2ZipHeader } from '../../contracts/package/zip/rules.ts';
import { peekManifestJson } from '../../contracts/package/zip/unpack.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import { nameOfApp } from '../app-home/app-name.ts';
import {
  getAppContainerDir,
  getAppsRoot,
  listAppIds,
  resolveAppDir,
} from '../app-home/app-paths.ts';
import { getDesktop } from '../core/desktop.ts';
import { getMainWindow } from '../core/main-window.ts';
import { notifyRendererAppInstalled } from '../marketplace/install-release.ts';
import { readIcon, resolveAppDirForOutbound } from '../marketplace/outbound.ts';
import { marketplacePorts } from '../marketplace/ports.ts';
import { canPublish } from '../marketplace/publishability.ts';
import { installPackage } from '../package-transfer/import-package.ts';

export async function listPublishableApps(options: unknown, locale: Locale) {
  const given = isRecord(options) && options.include_app_ids;
  const included = (Array.isArray(given) ? given : []).filter(isText).map((id) => id.trim());
  const apps: PublishableApp[] = [];
  for (const appId of await listAppIds()) {
    try {
      const app = await describeApp(appId, locale);
      if (included.includes(appId) || (await canPublish(appId)).can_publish) apps.push(app);
    } catch {
      // An app without a readable manifest cannot be published.
    }
  }
  return apps;
}

/** The id is that of the app's container, since every other request finds the app by it. */
export async function describeApp(appId: string, locale: Locale): Promise<PublishableApp> {
  const manifest: Record<string, unknown> = readPublishedManifest(appId);
  const textOf = (text: unknown, translations?: unknown) =>
    resolveLocalizedString(withTranslations(text, translations), toEngineLocale(locale));
  const { icon_svg, icon_color } = readIcon(appId);
  return {
    id: appId,
    name: nameOfApp(appId, locale),
    version: isText(manifest.version) ? manifest.version : '0.0.1',
    icon_svg,
    icon_color,
    description:
      textOf(manifest.description, manifest.localized_description) || textOf(manifest.summary),
    variant_id: null,
  };
}

export function readPublishedManifest(appId: string) {
  const manifest = readAppV2Manifest(resolveAppDirForOutbound(appId));
  if (!manifest) throw new Error('manifest.json not found');
  return { ...manifest };
}

/** Also drops the subscriptions of apps that are gone. */
export function listInstalledMarketplaceApps(): InstalledMarketplaceApp[] {
  // The apps may be on a disk that is not mounted; their subscriptions must survive that.
  if (!existsSync(getAppsRoot())) return [];
  const states = Object.entries(marketplacePorts.subscriptions.list());
  return states.flatMap(([app_id, { installed_version, update_source: source }]) => {
    if (source?.type !== 'marketplace') return [];
    if (!existsSync(getAppContainerDir(app_id))) return prune(app_id);
    const { family_id, variant_id } = source;
    // An import can have taken the place of the release, which can then be installed again.
    const installed = readRelease(resolveAppDir(app_id, 'main'));
    const release_id = installed ? (installed.releaseId ?? '') : source.release_id;
    return { app_id, installed_version, family_id, variant_id, release_id };
  });
}

function prune(appId: string): [] {
  try {
    marketplacePorts.subscriptions.remove(appId);
    console.log(
      `[marketplace-wcv] pruned stale marketplace install state for missing app dir: ${appId}`,
    );
  } catch (error) {
    console.warn(
      `[marketplace-wcv] failed to prune stale marketplace install state for ${appId}: ${messageOf(error)}`,
    );
  }
  return [];
}

export async function importLocalApp(locale: Locale) {
  const isChinese = locale === 'zh';
  const [file] = await getDesktop().dialogs.open(
    {
      title: isChinese ? '导入应用' : 'Import an app',
      filters: [{ name: 'KivoStrell App', extensions: ['kivo', 'quarn'] }],
    },
    getMainWindow(),
  );
  if (!file) throw new Error('cancelled');
  const bytes = await readFile(file);
  if (!isV2ZipHeader(bytes)) {
    throw new Error(isChinese ? '不是有效的 .kivo 应用文件' : 'This is not a valid .kivo app file');
  }
  if ((await peekManifestJson(bytes))?.schema_version !== 2) {
    throw new Error(
      isChinese ? '不是 V2 格式的 .kivo 应用' : 'This .kivo app does not have the V2 format',
    );
  }
  const installed = await installPackage(bytes, 'wcv');
  if (!installed.ok) {
    throw new Error(installed.code === 'E_CONFLICT_USER_CANCEL' ? 'cancelled' : installed.error);
  }
  notifyRendererAppInstalled(installed.appId, 'import');
  return { ok: true, app_id: installed.appId } as const;
}
