// Keeps the registry in step with the apps on disk, which are the authority.
import type { StateCreator } from 'zustand';
import type { ScannedAppEntry } from '../../../contracts/ipc/apps-index.ts';
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { normalizeInstalledDraftAppId } from '../../../contracts/package/draft-app-id.ts';
import { isRecord } from '../../../contracts/records.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { useUIStore } from '../ui/ui-store.ts';
import {
  appIdOf,
  appNameOf,
  type CorruptionReason,
  type KivoAppEntry,
  upsertApp,
  withPackage,
} from './app-entry.ts';
import { hasDesktopAppDiskApi, loadAppHtml, readAppFile } from './app-files.ts';
import { tombstones, withoutPage } from './app-storage.ts';
import type { AppStoreState } from './app-store.ts';
import { withoutPending } from './pending-slice.ts';
import { normalizeScannedAppForStore } from './scanned-app.ts';
import {
  hasSdkDraftRecoveryState,
  listTranscriptAliases,
  migrateSdkTranscriptStorage,
} from './transcript-links.ts';

export interface DiskSlice {
  /** Merges the folder scan into the list, then reads the pages that are missing. */
  reconcileFromDiskIndex(): Promise<void>;
  /** Reads one app again, page included. False when that fails. */
  refreshAppFromDisk(appId: string): Promise<boolean>;
}

export const createDiskSlice: StateCreator<AppStoreState, [], [], DiskSlice> = (set, get) => {
  /** `change` returns the entry itself to keep it, or nothing to drop it. */
  function changeApps(change: (app: KivoAppEntry) => KivoAppEntry | undefined): void {
    const { apps } = get();
    const changed = apps.flatMap((app) => change(app) ?? []);
    if (apps.some((app, index) => app !== changed[index])) set({ apps: changed });
  }

  /** Entries that changed since `before` are newer than the scan, so they stay as they are. */
  function mergeListed(listed: Map<string, KivoAppEntry>, before: Set<KivoAppEntry>): void {
    changeApps((app) => {
      const onDisk = listed.get(appIdOf(app));
      return onDisk && before.has(app) ? withDiskData(app, onDisk) : app;
    });
    const { apps, pendingApps } = get();
    const knownIds = new Set(apps.map(appIdOf));
    const added = [...listed.values()].filter((app) => !knownIds.has(appIdOf(app)));
    if (added.length > 0) set({ apps: [...apps, ...added] });
    const stillPending = withoutPending(pendingApps, [...listed.keys()]);
    if (stillPending !== pendingApps) set({ pendingApps: stillPending });
  }

  /** The main process knows nothing of such a deletion: the app's background work goes on. */
  function reportUnfinishedDeletions(hidden: ScannedAppEntry[]): void {
    const { failedDeletions } = get();
    const isReported = ({ appId }: ScannedAppEntry) =>
      failedDeletions.some((failure) => failure.appId === appId);
    const unfinished = hidden
      .filter((one) => !isReported(one))
      .map((one) => {
        const appName = appNameOf(normalizeScannedAppForStore(one), useUIStore.getState().locale);
        return { appId: one.appId, appName, error: '' };
      });
    if (unfinished.length > 0) set({ failedDeletions: [...failedDeletions, ...unfinished] });
  }

  function pruneSupersededDrafts(listed: Map<string, KivoAppEntry>): void {
    const aliases = listTranscriptAliases();
    for (const draftId of get().apps.filter(isDraft).map(appIdOf)) {
      const successors = aliases.flatMap((one) => (one.draftId === draftId ? one.installedId : []));
      const installedId = [...successors, normalizeInstalledDraftAppId(draftId)].find((id) =>
        listed.has(id),
      );
      if (installedId && get().replaceDraftWithInstalled(draftId, installedId)) {
        migrateSdkTranscriptStorage(draftId, installedId);
      }
    }
  }

  /** The scan skips a damaged app just like a removed one, so look at what is left of each. */
  async function settleUnlisted(unlisted: KivoAppEntry[], isScanTrusted: boolean): Promise<void> {
    const findings = new Map(
      await Promise.all(unlisted.map(async (app) => [app, await inspect(appIdOf(app))] as const)),
    );
    // The scan also skips an app whose files could not be read for a moment, or were being replaced. A
    // second look lists that one anew, and only a duplicate stays hidden.
    for (const [app, { hasManifest, corruption }] of isScanTrusted ? findings : []) {
      const isHealthy = hasManifest && !corruption;
      // The user may have deleted it meanwhile.
      if (isHealthy && get().apps.includes(app)) await get().refreshAppFromDisk(appIdOf(app));
    }
    changeApps((app) => {
      const finding = findings.get(app);
      if (!finding) return app;
      const appId = appIdOf(app);
      if (finding.isDeleted || (isScanTrusted && !(finding.hasManifest && finding.corruption))) {
        // Its transcript would bring it back as a draft. Any install is newer than this tombstone.
        if (hasSdkDraftRecoveryState(appId)) tombstones.set(appId, new Date(0).toISOString());
        return undefined;
      }
      if (!finding.corruption) return app;
      console.warn(`[app-store] ${appId} is corrupted: ${finding.corruption}`);
      return { ...app, status: 'corrupted', corruption: finding.corruption };
    });
  }

  async function loadMissingPages(): Promise<void> {
    const ids = get().apps.filter(lacksPage).map(appIdOf);
    const pages = new Map(
      await Promise.all(ids.map(async (id) => [id, await loadAppHtml(id)] as const)),
    );
    changeApps((app) => {
      const appId = appIdOf(app);
      return pages.has(appId) && lacksPage(app) ? withPage(app, pages.get(appId)) : app;
    });
  }

  return {
    async reconcileFromDiskIndex() {
      if (!hasDesktopAppDiskApi()) return;
      const before = new Set(get().apps);
      const onDisk = await listAppsOnDisk();
      const scanned = onDisk.filter(survivesTombstone);
      const listed = new Map(scanned.map((one) => [one.appId, normalizeScannedAppForStore(one)]));
      // What was in the list when the scan began is only being deleted now.
      const shownIds = new Set([...before].map(appIdOf));
      const isUnfinished = ({ appId }: ScannedAppEntry) =>
        !listed.has(appId) && !shownIds.has(appId);
      reportUnfinishedDeletions(onDisk.filter(isUnfinished));
      mergeListed(listed, before);
      pruneSupersededDrafts(listed);
      const unlisted = [...before].filter((app) => !isDraft(app) && !listed.has(appIdOf(app)));
      // An empty or failed scan never wipes the list.
      await settleUnlisted(unlisted, listed.size > 0);
      await loadMissingPages();
    },

    async refreshAppFromDisk(appId) {
      try {
        const reply = await desktopAPI()?.kivoagentRefreshAppFromDisk?.(appId);
        if (!reply?.ok) throw new Error(reply?.error ?? 'IPC unavailable');
        const app = await loadScannedApp(reply.entry);
        tombstones.delete(appId);
        set({ apps: upsertApp(get().apps, app) });
        return true;
      } catch (error) {
        console.warn(`[app-store] refreshAppFromDisk failed for ${appId}: ${messageOf(error)}`);
        return false;
      }
    },
  };
};

/** Empty when the scan fails. */
export async function listAppsOnDisk(): Promise<ScannedAppEntry[]> {
  try {
    return (await desktopAPI()?.appsIndexList?.()) ?? [];
  } catch (error) {
    console.warn('[app-store] listing the apps failed:', messageOf(error));
    return [];
  }
}

/** The entry with the page that is on disk now. */
export async function loadScannedApp(scanned: ScannedAppEntry): Promise<KivoAppEntry> {
  const html = await loadAppHtml(scanned.appId);
  return withPage(normalizeScannedAppForStore(scanned), html);
}

/** The scan also lists an app whose page is empty. One that cannot be read now may be whole. */
const withPage = (app: KivoAppEntry, html: string | undefined): KivoAppEntry =>
  html === ''
    ? { ...app, status: 'corrupted', corruption: 'page-missing' }
    : withPackage(app, { html });

const isDraft = (app: KivoAppEntry) => app.status === 'draft';
const lacksPage = (app: KivoAppEntry) => app.status === 'active' && !app.package.html;

/** A deleted app stays hidden until it is installed again, which also lifts its tombstone. */
function survivesTombstone({ appId, installedAt, updatedAt }: ScannedAppEntry): boolean {
  const deletedAt = tombstones.get(appId);
  if (!deletedAt) return true;
  const isNewer = [installedAt, updatedAt].some((time) => Date.parse(time) > Date.parse(deletedAt));
  if (isNewer) tombstones.delete(appId);
  return isNewer;
}

/** Returns the entry itself when the disk holds nothing new, so that nothing is rendered again. */
function withDiskData(app: KivoAppEntry, onDisk: KivoAppEntry): KivoAppEntry {
  const { html, code } = app.package;
  const rebuilt = withPackage(onDisk, { html, code });
  const isSame = JSON.stringify(withoutPage(rebuilt)) === JSON.stringify(withoutPage(app));
  return isSame ? app : rebuilt;
}

async function inspect(
  appId: string,
): Promise<{ hasManifest: boolean; corruption?: CorruptionReason; isDeleted?: boolean }> {
  const manifest =
    (await readAppFile(appId, 'manifest.json')) ?? (await readAppFile(appId, 'kivo.json'));
  const hasManifest = manifest !== undefined;
  if (hasManifest && !isRecord(parseJson(manifest))) {
    return { hasManifest, corruption: 'manifest-unreadable' };
  }
  if (await loadAppHtml(appId)) return { hasManifest };
  return { hasManifest, corruption: 'page-missing', isDeleted: await wasDeleted(appId) };
}

/** After a crash, this page may have lost the deletion. */
async function wasDeleted(appId: string): Promise<boolean> {
  const reply = await desktopAPI()
    ?.kivoagentRefreshAppFromDisk?.(appId)
    .catch(() => undefined);
  return reply?.ok === false && /^DELETED/.test(reply.error);
}
