// Records which apps the user deleted, so that preset seeding does not bring them back.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { isUuidV4 } from '../../contracts/publish/lineage-check.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { getAppContainerDir, getAppsRoot, sanitizeAppId } from '../app-home/app-paths.ts';
import { getUserDataDir } from '../core/paths.ts';
import { readStateFile } from '../core/state-file.ts';

const STORE_FILE = 'deleted-app-tombstones.json';

/** The app whose data are still stored under the id, for a reinstall. */
export interface DataOwner {
  lineage?: string | undefined;
  /** In every language and in lower case. They count where a lineage is missing. */
  names?: string[] | undefined;
  /** From `variantOf`. Unlike the lineage, no other publisher can copy it. */
  variant?: string | undefined;
}

interface DeletedAppTombstone extends DataOwner {
  deletedAt: string;
  source?: string;
}

export function getDeletedAppTombstone(appId: string): DeletedAppTombstone | null {
  return readStore().get(sanitizeAppId(appId)) ?? null;
}

/** Whether the user deleted the app with this id, and it isn't back. */
export const wasDeleted = (appId: string): boolean =>
  isMissing(appId) && getDeletedAppTombstone(appId) !== null;

/** The apps for which `wasDeleted` is true. Reads the file only once: there can be hundreds. */
export const listDeletedApps = (): { appId: string; names: string[] }[] =>
  [...readStore()]
    .filter(([appId]) => isMissing(appId))
    .map(([appId, { names = [] }]) => ({ appId, names }));

/** A missing apps root says nothing about its apps: the disk may not be there. */
const isMissing = (appId: string) =>
  !existsSync(getAppContainerDir(appId)) && existsSync(getAppsRoot());

/** For an agent that is about to give the id to another app, or to bring the deleted one back. */
export function describeLeftData(appId: string): string {
  const refusal = `The id "${appId}" belonged to an app that the user has deleted, and its data are still there. Choose an id that no app has had.`;
  const { lineage = '' } = getDeletedAppTombstone(appId) ?? {};
  // A package may have any text there, which could pass for an order.
  if (!isUuidV4(lineage)) return refusal;
  return `${refusal} Only if the user wants that app back with its data, write its manifest.json first, with "meta": {"dna_id": "${lineage}"}.`;
}

/** What isn't known about the owner stays as it was at an earlier deletion. */
export function markDeletedAppTombstone(appId: string, owner: DataOwner = {}): void {
  if (appId === '') return;
  const store = readStore();
  const id = sanitizeAppId(appId);
  const known = store.get(id);
  store.set(id, {
    deletedAt: new Date().toISOString(),
    source: 'user_action',
    lineage: owner.lineage ?? known?.lineage,
    names: owner.names ?? known?.names,
    variant: owner.variant,
  });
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
    const { deletedAt, source, lineage, names, variant } = stored;
    if (!isText(deletedAt) || Number.isNaN(Date.parse(deletedAt))) continue;
    store.set(sanitizeAppId(appId), {
      deletedAt,
      ...(isText(source) && { source }),
      ...(isText(lineage) && { lineage }),
      ...(Array.isArray(names) && { names: names.filter(isText) }),
      ...(isText(variant) && { variant }),
    });
  }
  return store;
}

function writeStore(store: Map<string, DeletedAppTombstone>): void {
  const content = JSON.stringify({ version: 1, apps: Object.fromEntries(store) }, null, 2);
  replaceFileSync(join(getUserDataDir(), STORE_FILE), content, { flush: true });
}
