// Drafts: entries that hold the id and the sidebar place of an app whose creation has not finished.
import type { StateCreator } from 'zustand';
import { createLocalAppId } from '../../../contracts/package/draft-app-id.ts';
import type { Locale } from '../../../contracts/texts/translator.ts';
import { THEME_ACCENT } from '../../../contracts/theme/colors.ts';
import { translators } from '../../texts/catalog.ts';
import { forgetDraftInput } from '../authoring/draft-inputs.ts';
import { appIdOf, emptyPrompt, type KivoAppEntry } from './app-entry.ts';
import { trackEvent } from './app-files.ts';
import { tombstones } from './app-storage.ts';
import type { AppStoreState } from './app-store.ts';
import { omitKeys } from './list-slice.ts';
import { withoutPending } from './pending-slice.ts';
import {
  forgetSdkDraftRecoveryState,
  listTranscriptAliases,
  listTranscriptAppIds,
  persistSdkTranscriptAlias,
} from './transcript-links.ts';

/** Each change writes the whole list, and the chat of a draft changes many times a second. */
const USE_NOTED_EVERY_MS = 3_600_000;

export interface DraftSlice {
  isDraftApp(appId: string): boolean;
  /** Returns the new app's id. */
  createDraftApp(locale?: Locale): string;
  /** Call it when the user works on a draft: after a week without that, the next start drops it. */
  noteDraftUse(appId: string): void;
  /** For a draft that another app has superseded. */
  removeDraftApp(appId: string): void;
  /** False unless both the draft and the installed app are listed. */
  replaceDraftWithInstalled(draftId: string, installedId: string): boolean;
}

export const createDraftSlice: StateCreator<AppStoreState, [], [], DraftSlice> = (set, get) => ({
  isDraftApp: (appId) => get().getApp(appId)?.status === 'draft',

  createDraftApp(locale = 'en') {
    const { apps, appOrder } = get();
    const listedIds = apps.map(appIdOf);
    const aliasedIds = listTranscriptAliases().flatMap((one) => [one.installedId, one.draftId]);
    const appId = createLocalAppId(
      new Set([...listedIds, ...listTranscriptAppIds(), ...aliasedIds]),
    );
    tombstones.delete(appId);
    set({
      apps: [...apps, newDraftEntry(appId, locale)],
      appOrder: [appId, ...(appOrder.length > 0 ? appOrder : listedIds)],
    });
    trackEvent('app_create', { appId, source: 'draft' });
    console.log(`[app-store] createDraftApp: ${appId}`);
    return appId;
  },

  noteDraftUse(appId) {
    const { apps, getApp } = get();
    const draft = getApp(appId);
    if (draft?.status !== 'draft') return;
    if (Math.abs(Date.now() - Date.parse(draft.updatedAt)) < USE_NOTED_EVERY_MS) return;
    const used = { ...draft, updatedAt: new Date().toISOString() };
    set({ apps: apps.map((app) => (app === draft ? used : app)) });
  },

  removeDraftApp(appId) {
    const { apps, appOrder, pendingApps, getApp } = get();
    const draft = getApp(appId);
    if (draft && draft.status !== 'draft') return;
    tombstones.set(appId, new Date().toISOString());
    forgetSdkDraftRecoveryState(appId);
    forgetDraftInput(appId);
    if (!draft) return;
    set({
      apps: apps.filter((app) => app !== draft),
      appOrder: appOrder.filter((id) => id !== appId),
      pendingApps: withoutPending(pendingApps, [appId]),
    });
  },

  replaceDraftWithInstalled(draftId, installedId) {
    const { apps, appOrder, appGroupMap, pendingApps, appViewedVersions, getApp } = get();
    const [draft, installed] = [getApp(draftId), getApp(installedId)];
    if (draft?.status !== 'draft' || !installed || installed.status === 'draft') return false;
    const others = apps.filter((app) => app !== draft && app !== installed);
    const groupId = appGroupMap[draftId];
    set({
      apps: others.toSpliced(apps.indexOf(draft), 0, installed),
      appOrder: [...new Set(appOrder.map((id) => (id === draftId ? installedId : id)))],
      ...(groupId && {
        appGroupMap: { [installedId]: groupId, ...omitKeys(appGroupMap, [draftId]) },
      }),
      pendingApps: withoutPending(pendingApps, [draftId, installedId]),
      appViewedVersions: omitKeys(appViewedVersions, [draftId]),
    });
    persistSdkTranscriptAlias(draftId, installedId);
    console.log(`[app-store] replaceDraftWithInstalled: ${draftId} → ${installedId}`);
    return true;
  },
});

export function newDraftEntry(id: string, locale: Locale): KivoAppEntry {
  const name = translators[locale]('sidebar.draftName');
  return {
    package: {
      manifest: { id, name, version: '0.0.0', color: THEME_ACCENT },
      html: '',
      prompt: emptyPrompt(),
    },
    status: 'draft',
    installedAt: '',
    updatedAt: new Date().toISOString(),
  };
}
