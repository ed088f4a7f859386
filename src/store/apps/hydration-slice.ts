// Fills the registry from local storage at start-up, and keeps that copy current from then on.
import type { StateCreator } from 'zustand';
import { isSdkDraftAppId } from '../../../contracts/package/draft-app-id.ts';
import { readPreference, writePreference } from '../ui/preferences.ts';
import { useUIStore } from '../ui/ui-store.ts';
import { appIdOf, type KivoAppEntry } from './app-entry.ts';
import { readLists, tombstones, writeChangedLists } from './app-storage.ts';
import type { AppStoreState } from './app-store.ts';
import { newDraftEntry } from './draft-slice.ts';
import { isRestorable } from './pending-slice.ts';
import {
  hasSdkDraftRecoveryState,
  listTranscriptAliases,
  listTranscriptAppIds,
} from './transcript-links.ts';

const DRAFT_AGE_LIMIT_MS = 604_800_000;
/** Of the documents that new users get. Raise it with them. */
const KIVO_DOC_VERSION = '1';
const DOC_VERSION_KEY = 'kivostrell-doc-version';

export interface HydrationSlice {
  hydrated: boolean;
  /** Only the first call does anything. */
  hydrateFromStorage(): void;
}

export const createHydrationSlice: StateCreator<AppStoreState, [], [], HydrationSlice> = (
  set,
  get,
  store,
) => ({
  hydrated: false,

  hydrateFromStorage() {
    if (get().hydrated) return;
    const stored = readLists();
    // An entry that was created before hydration wins over the stored one.
    const restored = restoreApps(stored.apps).filter((app) => !get().getApp(appIdOf(app)));
    const apps = [...get().apps, ...restored];
    const ids = new Set(apps.map(appIdOf));
    const draftIds = apps.filter(({ status }) => status === 'draft').map(appIdOf);
    set({
      ...stored,
      apps,
      appOrder: [...new Set([...draftIds, ...stored.appOrder.filter((id) => ids.has(id))])],
      pendingApps: stored.pendingApps.filter(isRestorable),
      hydrated: true,
    });
    writeChangedLists(get(), stored);
    store.subscribe(writeChangedLists);
    checkDocVersion();
  },
});

function checkDocVersion(): void {
  const known = readPreference(DOC_VERSION_KEY);
  if (known === KIVO_DOC_VERSION) return;
  if (known) console.log('[app-store] the onboarding pack needs a refresh:', KIVO_DOC_VERSION);
  writePreference(DOC_VERSION_KEY, KIVO_DOC_VERSION);
}

function restoreApps(stored: KivoAppEntry[]): KivoAppEntry[] {
  const supersededIds = new Set(listTranscriptAliases().map(({ draftId }) => draftId));
  const storedById = new Map(stored.map((app) => [appIdOf(app), app]));
  // A creation that was interrupted before its draft was stored still has its transcript.
  const orphans = listTranscriptAppIds()
    .filter((id) => !storedById.has(id) && hasSdkDraftRecoveryState(id))
    .map((id) => newDraftEntry(id, useUIStore.getState().locale));
  return [...storedById.values(), ...orphans].filter((app) => {
    const id = appIdOf(app);
    if (tombstones.get(id) || (isSdkDraftAppId(id) && supersededIds.has(id))) return false;
    return app.status !== 'draft' || keepsDraft(app);
  });
}

function keepsDraft(draft: KivoAppEntry): boolean {
  const changedAt = Date.parse(draft.updatedAt || draft.installedAt) || 0;
  if (Date.now() - changedAt < DRAFT_AGE_LIMIT_MS) return true;
  // Otherwise its transcript would bring it back as an orphan. Any later install is newer than this.
  tombstones.set(appIdOf(draft), new Date(changedAt).toISOString());
  return false;
}
