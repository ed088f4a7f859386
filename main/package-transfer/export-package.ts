import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ExportContents } from '../../contracts/ipc/package-transfer.ts';
import { withTranslations } from '../../contracts/locales.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { readAppV2Manifest, readAppVersion } from '../../contracts/package/app-dir-reader.ts';
import { type PackOptions, packAppDir } from '../../contracts/package/zip/pack.ts';
import { isRecord } from '../../contracts/records.ts';
import { getAppBranchFreshnessState } from '../app-branch/freshness.ts';
import { readMeta } from '../app-branch/meta.ts';
import { holdsOwnWork } from '../app-branch/release-record.ts';
import { getAppContainerDir, resolveAppDir, sanitizeAppId } from '../app-home/app-paths.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { ensureLineage, forkForeignVariant } from '../app-index/lineage.ts';
import type { GivenName } from '../core/given-names.ts';
import { trackEvent } from '../logs/analytics.ts';

const EXPORT_PACK_RETRIES = 2;
const retryDelayMs = 120;

/** Packs the stable copy, which is the complete, merged version; without one, what there is. */
export async function exportPackage(appId: string, givenName?: GivenName): Promise<Buffer> {
  // The lock keeps a merge or an install from moving the copy while it is read.
  const bytes = await withContainerLock(appId, async () => {
    const folder = findExportedFolder(appId);
    await assertExportable(folder);
    // It tells whoever gets the next version that this is the same app.
    await ensureLineage(appId);
    // And this, that it isn't the publisher's release.
    if (await holdsOwnWork(appId, folder === resolveAppDir(appId, 'main') ? 'main' : 'branch')) {
      await forkForeignVariant(appId);
    }
    const manifest = renamedFields(folder, givenName);
    return packAppDirStable(folder, { manifest });
  });
  trackEvent('app_export', { app_id: sanitizeAppId(appId) });
  return bytes;
}

/**
 * The given name belongs to the user's app list, so the app's own files and its updates know nothing
 * of it. Given in one language, it holds for all: whoever imports the app should see it.
 */
export function renamedFields(
  folder: string,
  givenName: GivenName | undefined,
): Record<string, unknown> {
  if (!givenName) return {};
  const { name, localized_name }: Record<string, unknown> = { ...readAppV2Manifest(folder) };
  const own = withTranslations(name, localized_name);
  const ownNameIn = (locale: string) => (isRecord(own) ? own[locale] : own);
  const names = typeof givenName === 'string' ? { en: givenName } : givenName;
  const given = Object.entries(names).filter(([locale, text]) => text !== ownNameIn(locale));
  const [main, ...translations] = given.sort(([a], [b]) => Number(b === 'en') - Number(a === 'en'));
  if (!main) return {};
  return {
    name: main[1],
    localized_name: translations.length > 0 ? Object.fromEntries(translations) : undefined,
  };
}

function findExportedFolder(appId: string): string {
  const folders = [resolveAppDir(appId, 'main'), resolveAppDir(appId), getAppContainerDir(appId)];
  const folder = folders.find((candidate) => existsSync(join(candidate, 'manifest.json')));
  if (!folder) throw exportError('app has no manifest.json');
  return folder;
}

export function describeExport(appId: string): Promise<ExportContents> {
  return withContainerLock(appId, async () => {
    const folder = findExportedFolder(appId);
    const contents = { version: readAppVersion(folder) ?? '' };
    if (folder !== resolveAppDir(appId, 'main')) return contents;
    const meta = await readMeta(getAppContainerDir(appId));
    const { hasBranchChanges } = await getAppBranchFreshnessState(appId, meta);
    if (!hasBranchChanges) return contents;
    return { ...contents, unmergedVersion: readAppVersion(resolveAppDir(appId)) ?? '' };
  });
}

export async function assertExportable(folder: string): Promise<void> {
  const text = (await readFile(join(folder, 'manifest.json'), 'utf8').catch(() => '')).trim();
  if (text === '') throw exportError('app has no manifest.json');
  try {
    JSON.parse(text);
  } catch (error) {
    throw exportError(`manifest.json malformed: ${messageOf(error)}`);
  }
  if (readAppV2Manifest(folder)) return;
  throw exportError(
    'app manifest is not V2-compatible (no schema_version=2 and no manifest.v2.json sidecar)',
  );
}

/** Tries again if a file changes meanwhile, as when the app's own process writes it. */
export async function packAppDirStable(folder: string, options?: PackOptions): Promise<Buffer> {
  for (let retry = 1; ; retry++) {
    try {
      return await packAppDir(folder, options);
    } catch (error) {
      const hasChanged = messageOf(error).includes('packAppDir: size mismatch');
      if (!hasChanged || retry > EXPORT_PACK_RETRIES) throw error;
      await sleep(retryDelayMs * retry);
    }
  }
}

const exportError = (reason: string) => new Error(`kivo:export:v2 — ${reason}`);
