// Records which apps the user deleted, so that preset seeding does not bring them back.
import { join } from 'node:path';
import { isRecord, isText } from '../../contracts/records.ts';
import { sanitizeAppId } from '../app-home/app-paths.ts';
import { getUserDataDir } from '../core/paths.ts';
import { readStateFile } from '../core/state-file.ts';
import { writeJsonStore } from './json-store.ts';

const STORE_FILE = 'deleted-app-tombstones.json';

interface DeletedAppTombstone {
  deletedAt: string;
  source?: string;
  /** Of the app whose data are still stored under the id, for a reinstall. */
  lineage?: string;
}

export function getDeletedAppTombstone(appId: string): DeletedAppTombstone | null {
  return readStore().get(sanitizeAppId(appId)) ?? null;
}

/** Without a lineage, the one that is known from an earlier deletion stays. */
export function markDeletedAppTombstone(appId: string, lineage?: string): void {
  if (appId === '') return;
  const store = readStore();
  const id = sanitizeAppId(appId);
  const owner = lineage ?? store.get(id)?.lineage;
  const deletedAt = new Date().toISOString();
  store.set(id, { deletedAt, source: 'user_action', ...(owner && { lineage: owner }) });
  writeStore(store);
}

export function clearDeletedAppTombstone(appId: string): void {
  const store = readStore();
  if (store.delete(sanitizeAppId(appId))) writeStore(store);
}

/** A damaged file reads as empty, and damaged entries are dropped. */
function readStore(): Map<string, DeletedAppTombstone> {
  const apps = readStateFile(join(getUserDataDir(), STORE_FILE), isRecord)?.apps;
  const store = new Map<string, DeletedAppTombstone>();
  for (const [appId, stored] of Object.entries(isRecord(apps) ? apps : {})) {
    if (appId === '' || !isRecord(stored)) continue;
    const { deletedAt, source, lineage } = stored;
    if (!isText(deletedAt) || Number.isNaN(Date.parse(deletedAt))) continue;
    store.set(sanitizeAppId(appId), {
      deletedAt,
      ...(isText(source) && { source }),
      ...(isText(lineage) && { lineage }),
    });
  }
  return store;
}

function writeStore(store: Map<string, DeletedAppTombstone>): void {
  writeJsonStore(getUserDataDir(), STORE_FILE, { version: 1, apps: Object.fromEntries(store) });
}
