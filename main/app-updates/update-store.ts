// One record for each app that subscribes to updates. All access is synchronous, so two
// read-modify-write cycles never interleave.
import { copyFileSync, existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { damagedCopyPath } from '@kivostrell/node-kit/damaged-file';
import type { AppUpdateState, UpdateSource } from '../../contracts/install/update-state.ts';
import { normalizeMarketplaceBaseUrl } from '../../contracts/marketplace/marketplace-url.ts';
import { readJsonRecord } from '../../contracts/package/app-dir-reader.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { reportDamagedFile } from '../core/damage-reports.ts';
import { parseUpdateSource, readManifests } from './manifests.ts';

const SUBDIR = '.kivostrell';
const STORE_FILE = 'app-update-state.json';

export const STAGING_SUBDIR = join(SUBDIR, 'update-staging');

type Records = Record<string, AppUpdateState>;

interface AppUpdateStore {
  schema_version: 1;
  /** Has no prototype: "__proto__" is a valid key. */
  apps: Records;
}

type Snapshot = Pick<AppUpdateState, keyof AppUpdateState & `latest_known_${string}`>;

export type RecordCheckResult =
  | ({ ok: true; checkedAt: string } & Partial<Snapshot>)
  | ({ ok: false; checkedAt: string; error: string } & Partial<Snapshot>);

/** Withdraws the version that the last successful check has found. */
export const NOTHING_KNOWN = {
  latest_known_version: null,
  latest_known_changelog: null,
  latest_known_sha256: null,
  latest_known_app_id: null,
  latest_known_release_id: null,
};

const UNCHECKED = {
  last_checked_at: null,
  skipped_version: null,
  last_check_error: null,
  ...NOTHING_KNOWN,
};

/** Never throws: a file that is missing, unreadable or damaged reads as empty. */
export function loadStore(userDataDir: string): AppUpdateStore {
  try {
    const { apps, isDamaged } = readRecords(userDataDir);
    if (isDamaged)
      console.warn(`[app-updates] ${STORE_FILE} is damaged; subscriptions are missing`);
    return { schema_version: 1, apps };
  } catch {
    return { schema_version: 1, apps: Object.create(null) };
  }
}

export function readAppUpdateState(userDataDir: string, appId: string): AppUpdateState | null {
  return loadStore(userDataDir).apps[sanitizeKey(appId)] ?? null;
}

/** Starts the app's record afresh. */
export function recordInstall(
  userDataDir: string,
  appId: string,
  installedVersion: string,
  updateSource: UpdateSource,
): void {
  changeRecords(userDataDir, (apps) => {
    apps[sanitizeKey(appId)] = createRecord(installedVersion, updateSource);
  });
}

/** Corrects which release is installed. What the last check found stays valid. */
export function recordRelease(
  userDataDir: string,
  appId: string,
  release: Pick<AppUpdateState, 'installed_version' | 'update_source' | 'skipped_version'>,
): void {
  patchRecord(userDataDir, appId, release);
}

/** Subscribes the app to the source that the folder's manifest declares. False if there is none. */
export function recordInstallFromDir(userDataDir: string, appId: string, appDir: string): boolean {
  const record = recordOfManifest(appId, readManifests(appDir)[0]);
  if (record) recordInstall(userDataDir, appId, record.installed_version, record.update_source);
  return record !== undefined;
}

/** What the result doesn't name stays as the last successful check has found it. */
export function recordCheck(userDataDir: string, appId: string, result: RecordCheckResult): void {
  const { ok: _, error, checkedAt, ...snapshot } = { error: null, ...result };
  const outcome = { last_check_error: error, last_checked_at: checkedAt };
  patchRecord(userDataDir, appId, { ...snapshot, ...outcome });
}

export function recordSkip(userDataDir: string, appId: string, skippedVersion: string): void {
  patchRecord(userDataDir, appId, { skipped_version: skippedVersion });
}

export function deleteAppUpdateState(userDataDir: string, appId: string): void {
  changeRecords(userDataDir, (apps) => void delete apps[sanitizeKey(appId)]);
}

export function migrateUpdateSubscriptions(userDataDir: string) {
  const counts = { removed: 0, normalized: 0 };
  changeRecords(userDataDir, (apps) => {
    for (const [key, record] of Object.entries(apps)) {
      const source = record.update_source;
      if (isDeprecatedBrowserSource(key, source)) {
        delete apps[key];
        counts.removed++;
      } else if (source.type === 'marketplace') {
        const baseUrl = normalizeMarketplaceBaseUrl(source.base_url);
        if (baseUrl === source.base_url) continue;
        source.base_url = baseUrl;
        record.last_check_error = null;
        counts.normalized++;
      }
    }
  });
  return counts;
}

/** Subscribes the installed apps that declare a source and have no record yet. */
export function backfillInstalledUpdateSubscriptions(userDataDir: string, appsRoot: string) {
  const folders = (existsSync(appsRoot) ? readdirSync(appsRoot, { withFileTypes: true }) : [])
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => name);
  let written = 0;
  changeRecords(userDataDir, (apps) => {
    for (const name of folders.filter((one) => !apps[sanitizeKey(one)])) {
      // The container itself has a manifest only in the layout of older versions.
      const manifest = ['main', 'branch', '.']
        .values()
        .flatMap((copy) => readManifests(join(appsRoot, name, copy)))
        .find(Boolean);
      const record = recordOfManifest(name, manifest);
      if (!record) continue;
      apps[sanitizeKey(name)] = record;
      written++;
    }
  });
  return { scanned: folders.length, written };
}

export function sanitizeKey(appId: string): string {
  const key = appId.replace(/[^A-Za-z0-9@._-]/g, '_');
  return key === '..' ? '_' : key;
}

function createRecord(installed_version: string, update_source: UpdateSource): AppUpdateState {
  return { installed_version, update_source, ...UNCHECKED };
}

function recordOfManifest(appId: string, manifest: Record<string, unknown> = {}) {
  const source = parseUpdateSource(manifest.update_source);
  if (!source || !isText(manifest.version)) return undefined;
  if ([appId, manifest.id].some((id) => isDeprecatedBrowserSource(id, source))) return undefined;
  return createRecord(manifest.version, source);
}

/** The Browser app now ships with the desktop; its repository has only outdated versions. */
function isDeprecatedBrowserSource(appId: unknown, source: UpdateSource): boolean {
  const isBrowser = appId === 'browser' || appId === 'app.local.browser';
  return isBrowser && source.type === 'github' && source.app_path === 'apps/browser/app.json';
}

function patchRecord(userDataDir: string, appId: string, patch: Partial<AppUpdateState>): void {
  changeRecords(userDataDir, (apps) => {
    const record = apps[sanitizeKey(appId)];
    if (record) Object.assign(record, patch);
  });
}

/**
 * Writes only if something changed. No manifest can restore a marketplace subscription, so a read
 * error fails the change, and a damaged file is copied aside before it is replaced.
 */
function changeRecords(userDataDir: string, change: (apps: Records) => void): void {
  const { apps, isDamaged } = readRecords(userDataDir);
  const before = JSON.stringify(apps);
  change(apps);
  if (JSON.stringify(apps) === before) return;
  const path = join(userDataDir, SUBDIR, STORE_FILE);
  if (isDamaged) {
    const copyPath = damagedCopyPath(path);
    copyFileSync(path, copyPath);
    reportDamagedFile({ kind: 'set-aside', path, copyPath });
  }
  replaceFileSync(path, JSON.stringify({ schema_version: 1, apps }, null, 2), { flush: true });
}

function readRecords(userDataDir: string): { apps: Records; isDamaged: boolean } {
  const folder = join(userDataDir, SUBDIR);
  const stored = readJsonRecord(folder, STORE_FILE)?.apps;
  const apps: Records = Object.create(null);
  if (!isRecord(stored)) return { apps, isDamaged: existsSync(join(folder, STORE_FILE)) };
  for (const [key, record] of Object.entries(stored)) {
    if (!isRecord(record) || typeof record.installed_version !== 'string') continue;
    const source = parseUpdateSource(record.update_source);
    if (source) apps[key] = { ...createRecord(record.installed_version, source), ...record };
  }
  return { apps, isDamaged: Object.keys(apps).length < Object.keys(stored).length };
}
