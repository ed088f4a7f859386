// One record for each app that subscribes to updates. All access is synchronous, so two
// read-modify-write cycles never interleave.
import { join } from 'node:path';
import type { AppUpdateState, UpdateSource } from '../../contracts/install/update-state.ts';
import { readJsonRecord } from '../../contracts/package/app-dir-reader.ts';
import { isRecord, ownValue } from '../../contracts/records.ts';
import { writeJsonStore } from '../app-index/json-store.ts';

const SUBDIR = '.kivostrell';
const STORE_FILE = 'app-update-state.json';

export interface AppUpdateStore {
  schema_version: 1;
  apps: Record<string, AppUpdateState>;
}

/** A missing or damaged file reads as empty. */
export function loadStore(userDataDir: string): AppUpdateStore {
  let apps: unknown;
  try {
    apps = readJsonRecord(join(userDataDir, SUBDIR), STORE_FILE)?.apps;
  } catch {
    apps = undefined;
  }
  const usable = Object.entries(isRecord(apps) ? apps : {}).filter(
    ([, state]) => isRecord(state) && isRecord(state.update_source),
  );
  return { schema_version: 1, apps: Object.fromEntries(usable) as AppUpdateStore['apps'] };
}

export function readAppUpdateState(userDataDir: string, appId: string): AppUpdateState | null {
  return ownValue(loadStore(userDataDir).apps, sanitizeKey(appId)) ?? null;
}

/** Starts the app's record afresh. */
export function recordInstall(
  userDataDir: string,
  appId: string,
  installedVersion: string,
  updateSource: UpdateSource,
): void {
  const state: AppUpdateState = {
    installed_version: installedVersion,
    update_source: updateSource,
    last_checked_at: null,
    skipped_version: null,
    last_check_error: null,
    latest_known_version: null,
    latest_known_changelog: null,
    latest_known_sha256: null,
    latest_known_app_id: null,
    latest_known_release_id: null,
  };
  saveStore(userDataDir, { ...loadStore(userDataDir).apps, [sanitizeKey(appId)]: state });
}

export function deleteAppUpdateState(userDataDir: string, appId: string): void {
  const { [sanitizeKey(appId)]: deleted, ...others } = loadStore(userDataDir).apps;
  if (deleted) saveStore(userDataDir, others);
}

function saveStore(userDataDir: string, apps: AppUpdateStore['apps']): void {
  writeJsonStore(join(userDataDir, SUBDIR), STORE_FILE, { schema_version: 1, apps });
}

function sanitizeKey(appId: string): string {
  const key = appId.replace(/[^A-Za-z0-9@._-]/g, '_');
  return key === '..' ? '_' : key;
}
