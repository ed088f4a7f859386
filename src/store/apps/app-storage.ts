// The registry's lists in local storage, from which the sidebar is drawn before the disk has been
// scanned. Damaged values read as empty, and a refused write never fails an action.
import { isRecord, isText, ownValue } from '../../../contracts/records.ts';
import { APP_NAMES_STORAGE_KEY } from '../../../contracts/shell-storage.ts';
import { readPreference, writePreference } from '../ui/preferences.ts';
import { type AppName, type KivoAppEntry, withPackage } from './app-entry.ts';
import type { AppGroup, ListSlice } from './list-slice.ts';
import { isFinished, type PendingApp, type PendingSlice } from './pending-slice.ts';

const APPS_KEY = 'kivostrell-installed-apps';
const ORDER_KEY = 'kivostrell-app-order';
const GROUPS_KEY = 'kivostrell-app-groups-v1';
const PENDING_KEY = 'kivostrell-pending-apps';
const TOMBSTONES_KEY = 'kivostrell-deleted-apps-v1';

type PersistedLists = Pick<ListSlice, 'apps' | 'appOrder' | 'customGroups' | 'appGroupMap'> &
  Pick<PendingSlice, 'pendingApps'>;

export function readLists(): PersistedLists {
  const { customGroups, appGroupMap } = readRecord(GROUPS_KEY);
  return {
    apps: listOf(readJson(APPS_KEY), isAppEntry),
    appOrder: listOf(readJson(ORDER_KEY), isText),
    customGroups: listOf(customGroups, isAppGroup),
    appGroupMap: isRecord(appGroupMap) ? (appGroupMap as Record<string, string>) : {},
    pendingApps: listOf(readJson(PENDING_KEY), isPendingApp),
  };
}

/** Writes the lists that differ from `previous`. */
export function writeChangedLists(lists: PersistedLists, previous: PersistedLists): void {
  const { apps, appOrder, customGroups, appGroupMap, pendingApps } = lists;
  if (apps !== previous.apps) writeJson(APPS_KEY, apps.map(withoutPage));
  if (appOrder !== previous.appOrder) writeJson(ORDER_KEY, appOrder);
  if (customGroups !== previous.customGroups || appGroupMap !== previous.appGroupMap) {
    writeJson(GROUPS_KEY, { customGroups, appGroupMap });
  }
  if (pendingApps !== previous.pendingApps) {
    const unfinished = pendingApps.filter(({ status }) => !isFinished(status));
    writeJson(PENDING_KEY, unfinished);
  }
}

export const withoutPage = (app: KivoAppEntry) => withPackage(app, { html: undefined });

/** When each deleted app was deleted. A tombstone hides an app whose files are still on disk. */
export const tombstones = storedMap<string>(TOMBSTONES_KEY, isText);

/** The names that the user gave. A package's manifest keeps its own, so these are laid over it. */
export const customNames = storedMap<AppName>(
  APP_NAMES_STORAGE_KEY,
  (name) => isText(name) || isRecord(name),
);

function storedMap<Value>(key: string, isValid: (value: unknown) => boolean) {
  return {
    get(appId: string): Value | undefined {
      const value = ownValue(readRecord(key), appId);
      return isValid(value) ? (value as Value) : undefined;
    },
    set: (appId: string, value: Value) => writeJson(key, { ...readRecord(key), [appId]: value }),
    delete(appId: string): void {
      const { [appId]: value, ...rest } = readRecord(key);
      if (value !== undefined) writeJson(key, rest);
    },
  };
}

function readJson(key: string): unknown {
  try {
    return JSON.parse(readPreference(key) ?? 'null');
  } catch {
    return null;
  }
}

function readRecord(key: string): Record<string, unknown> {
  const value = readJson(key);
  return isRecord(value) ? value : {};
}

const writeJson = (key: string, value: unknown) => writePreference(key, JSON.stringify(value));

const listOf = <T>(value: unknown, isValid: (item: unknown) => item is T): T[] =>
  Array.isArray(value) ? value.filter(isValid) : [];

const isAppEntry = (value: unknown): value is KivoAppEntry =>
  isRecord(value) &&
  isRecord(value.package) &&
  isRecord(value.package.manifest) &&
  isText(value.package.manifest.id);

const isAppGroup = (value: unknown): value is AppGroup =>
  isRecord(value) && isText(value.id) && isText(value.name);

const isPendingApp = (value: unknown): value is PendingApp =>
  isRecord(value) && isText(value.app_id) && typeof value.app_name === 'string';
