// The apps with their order, groups, names and badges.
import type { StateCreator } from 'zustand';
import { toEngineLocale } from '../../../contracts/locales.ts';
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { isRecord, ownValue } from '../../../contracts/records.ts';
import type { Locale } from '../../../contracts/texts/translator.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { detectAdapterKind } from './app-adapter.ts';
import {
  appIdOf,
  type KivoAppEntry,
  type KivoAppManifest,
  upsertApp,
  withPackage,
} from './app-entry.ts';
import { failureOf, readAppFile, toJsonFile } from './app-files.ts';
import { customNames } from './app-storage.ts';

export interface AppGroup {
  id: string;
  name: string;
}

export interface ListSlice {
  /** In order of arrival. */
  apps: KivoAppEntry[];
  /** The display order. It may name apps that are gone and lack new ones. */
  appOrder: string[];
  customGroups: AppGroup[];
  /** App id to group id. */
  appGroupMap: Record<string, string>;
  newBadges: ReadonlySet<string>;
  updateBadges: ReadonlySet<string>;
  /** The `updatedAt` of the version of each app that the main panel last showed. */
  appViewedVersions: Record<string, string>;

  getApp(appId: string): KivoAppEntry | undefined;
  getOrderedApps(): KivoAppEntry[];
  /** Moves an app to the position of another. */
  reorderApp(fromId: string, toId: string): void;
  renameApp(appId: string, name: string, locale?: Locale): void;
  /** Returns the new group's id. */
  createAppGroup(name: string): string;
  renameAppGroup(groupId: string, name: string): void;
  deleteAppGroup(groupId: string): void;
  /** `null` takes the app out of its group. */
  assignAppToGroup(appId: string, groupId: string | null): void;
  addNewBadge(appId: string): void;
  addUpdateBadge(appId: string): void;
  clearBadge(appId: string): void;
  setAppViewedVersion(appId: string, updatedAt: string): void;
}

export const createListSlice: StateCreator<ListSlice> = (set, get) => {
  const hasGroup = (groupId: string) => get().customGroups.some(({ id }) => id === groupId);
  return {
    apps: [],
    appOrder: [],
    customGroups: [],
    appGroupMap: {},
    newBadges: new Set(),
    updateBadges: new Set(),
    appViewedVersions: {},

    getApp: (appId) => get().apps.find((app) => appIdOf(app) === appId),
    getOrderedApps: () => orderApps(get().apps, get().appOrder),

    reorderApp(fromId, toId) {
      const ids = get().getOrderedApps().map(appIdOf);
      const [from, to] = [ids.indexOf(fromId), ids.indexOf(toId)];
      if (from < 0 || to < 0 || from === to) return;
      set({ appOrder: ids.toSpliced(from, 1).toSpliced(to, 0, fromId) });
    },

    renameApp(appId, text, locale = 'zh') {
      const app = get().getApp(appId);
      const trimmed = text.trim();
      if (!app || !trimmed) return;
      const previous = app.package.manifest.name;
      const name = isRecord(previous)
        ? { ...previous, [toEngineLocale(locale)]: trimmed }
        : trimmed;
      const manifest = { ...app.package.manifest, name };
      // A draft's name is provisional: the app that gets installed brings its own.
      if (app.status !== 'draft') customNames.set(appId, name);
      const renamed = { ...withPackage(app, { manifest }), updatedAt: new Date().toISOString() };
      set({ apps: upsertApp(get().apps, renamed) });
      // A v2 app's name is never read from `kivo.json`, and the file would count as a branch edit.
      if (detectAdapterKind(app) === 'v2') return;
      void writeName(appId, manifest);
    },

    createAppGroup(name) {
      const id = `group-${crypto.randomUUID()}`;
      set({ customGroups: [...get().customGroups, { id, name: name.trim() || id }] });
      return id;
    },

    renameAppGroup(id, text) {
      const name = text.trim();
      if (!name || !hasGroup(id)) return;
      set({ customGroups: get().customGroups.map((one) => (one.id === id ? { id, name } : one)) });
    },

    deleteAppGroup(groupId) {
      if (!hasGroup(groupId)) return;
      const { customGroups, appGroupMap } = get();
      const memberships = Object.entries(appGroupMap).filter(([, id]) => id !== groupId);
      set({
        customGroups: customGroups.filter(({ id }) => id !== groupId),
        appGroupMap: Object.fromEntries(memberships),
      });
    },

    assignAppToGroup(appId, groupId) {
      const { appGroupMap: map } = get();
      if (!appId || (ownValue(map, appId) ?? null) === groupId) return;
      if (groupId === null) set({ appGroupMap: omitKeys(map, [appId]) });
      else if (hasGroup(groupId)) set({ appGroupMap: { ...map, [appId]: groupId } });
    },

    addNewBadge: (appId) => set({ newBadges: new Set(get().newBadges).add(appId) }),
    addUpdateBadge: (appId) => set({ updateBadges: new Set(get().updateBadges).add(appId) }),
    clearBadge(appId) {
      const { newBadges, updateBadges } = get();
      if (!newBadges.has(appId) && !updateBadges.has(appId)) return;
      const without = (ids: ReadonlySet<string>) => new Set([...ids].filter((id) => id !== appId));
      set({ newBadges: without(newBadges), updateBadges: without(updateBadges) });
    },

    setAppViewedVersion: (appId, updatedAt) =>
      set({ appViewedVersions: { ...get().appViewedVersions, [appId]: updatedAt } }),
  };
};

/** The branch copy's manifest may be newer than the listed one, which is that of the shown copy. */
async function writeName(appId: string, listed: KivoAppManifest): Promise<void> {
  const record = parseJson((await readAppFile(appId, 'kivo.json')) ?? '');
  const stored = isRecord(record) && isRecord(record.manifest) ? record.manifest : record;
  const manifest = isRecord(stored) ? { ...stored, name: listed.name } : listed;
  const writing = desktopAPI()?.appManifestWrite?.(appId, toJsonFile(manifest));
  await failureOf(`writing the manifest of ${appId}`, writing);
}

/** The apps that `order` names, then the others in order of arrival. */
export function orderApps(apps: KivoAppEntry[], order: string[]): KivoAppEntry[] {
  if (order.length === 0) return apps;
  const byId = new Map(apps.map((app) => [appIdOf(app), app]));
  return [...new Set([...order.flatMap((id) => byId.get(id) ?? []), ...apps])];
}

export const omitKeys = <T>(record: Record<string, T>, keys: string[]): Record<string, T> =>
  Object.fromEntries(Object.entries(record).filter(([key]) => !keys.includes(key)));
