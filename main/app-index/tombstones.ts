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
}

export function getDeletedAppTombstone(appId: string): DeletedAppTombstone | null {
  return readStore().get(sanitizeAppId(appId)) ?? null;
}

export function markDeletedAppTombstone(appId: string): void {
  if (appId === '') return;
  const tombstone = { deletedAt: new Date().toISOString(), source: 'user_action' };
  writeStore(readStore().set(sanitizeAppId(appId), tombstone));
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
    const { deletedAt, source } = stored;
    if (!isText(deletedAt) || Number.isNaN(Date.parse(deletedAt))) continue;
    store.set(sanitizeAppId(appId), { deletedAt, ...(isText(source) && { source }) });
  }
  return store;
}

function writeStore(store: Map<string, DeletedAppTombstone>): void {
  writeJsonStore(getUserDataDir(), STORE_FILE, { version: 1, apps: Object.fromEntries(store) });
}
