// Takes in the apps that the main process installs or updates outside the shell's own actions.
import type { AppInstalledNotice } from '../../../contracts/ipc/app-files.ts';
import type { Pushes } from '../../../contracts/ipc/index.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { normalizeInstalledDraftAppId } from '../../../contracts/package/draft-app-id.ts';
import { desktopAPI } from '../../desktop-api.ts';
import {
  loadActiveSdkCreateSession,
  markSdkCreateSessionDelivered,
} from '../authoring/create-session.ts';
import { isDraftUntouched } from '../authoring/draft-progress.ts';
import { useBuildProgress } from '../build-progress.ts';
import { useUIStore } from '../ui/ui-store.ts';
import { isUserWriting } from '../ui/user-writing.ts';
import { upsertApp } from './app-entry.ts';
import { APP_CONTENT_UPDATED_EVENT, dispatchAppEvent } from './app-events.ts';
import { tombstones } from './app-storage.ts';
import { useAppStore } from './app-store.ts';
import { openInAppWindow } from './app-window.ts';
import { listAppsOnDisk, loadScannedApp } from './disk-slice.ts';
import { withoutPending } from './pending-slice.ts';
import { noteUpdateProgress } from './update-progress.ts';

/** A new app has no view yet; these attempts cover about ten seconds. */
const APP_WINDOW_ATTEMPTS = 24;

export function startAppRegistry(): void {
  const { hydrateFromStorage, reconcileFromDiskIndex, refreshAppFromDisk } = useAppStore.getState();
  hydrateFromStorage();
  useAppStore.getState().syncApps();
  void reconcileFromDiskIndex();
  desktopAPI()?.onCliAppInstalled?.((notice) =>
    handleInstallNotice(notice).catch((error) =>
      console.error(`[app-store] taking in ${notice.appId} failed: ${messageOf(error)}`),
    ),
  );
  desktopAPI()?.onMcpAppInstalled?.(({ app_id }) => void refreshAppFromDisk(app_id));
  desktopAPI()?.onAppChanged?.(({ appId }) => void refreshAppFromDisk(appId));
  desktopAPI()?.kivoagentOnAppInstalled?.(({ appId }) => void refreshAppFromDisk(appId));
  desktopAPI()?.onAppUpdateProgress?.(noteUpdateProgress);
  desktopAPI()?.onAppUpdateInstalled?.((notice) => void takeInUpdate(notice));
}

/** The user has asked for this version, so it counts as seen. */
async function takeInUpdate({ app_id, version }: Pushes['app-update:installed']): Promise<void> {
  const { refreshAppFromDisk, getApp, setAppViewedVersion } = useAppStore.getState();
  if (!(await refreshAppFromDisk(app_id))) return;
  const updatedAt = getApp(app_id)?.updatedAt;
  if (updatedAt) setAppViewedVersion(app_id, updatedAt);
  console.log(`[app-update] refreshed ${app_id} from disk after install (version=${version})`);
}

export async function handleInstallNotice(notice: AppInstalledNotice): Promise<void> {
  const { appId, op, action = 'focus', runId, installMode, activeMode } = notice;
  console.log(`[app-store] install notice: ${op} ${appId} (${action})`);
  const { getApp, isDraftApp, replaceDraftWithInstalled } = useAppStore.getState();
  // The registry's record is of the copy that the user sees. A new date in it would reload the page.
  if (installMode === 'branch' && activeMode === 'main' && getApp(appId)) {
    dispatchAppEvent(APP_CONTENT_UPDATED_EVENT, appId, { op, runId, installMode, activeMode });
    return;
  }
  const viewedId = useUIStore.getState().selectedAppId;
  // The user is on a draft's creation page. An authoring run's host handles its own draft instead.
  const isOnDraft = op === 'create' && !runId && viewedId && isDraftApp(viewedId);

  const scanned = (await listAppsOnDisk()).find((one) => one.appId === appId);
  if (!scanned) return console.warn(`[app-store] ${appId} was not found in the disk scan`);
  const app = await loadScannedApp(scanned);
  const draftId = isOnDraft && makesWayFor(viewedId, appId) ? viewedId : null;
  tombstones.delete(appId);
  useAppStore.setState(({ apps, pendingApps }) => ({
    apps: upsertApp(apps, app),
    pendingApps: withoutPending(pendingApps, [appId]),
  }));
  dispatchAppEvent(APP_CONTENT_UPDATED_EVENT, appId, { op, runId, installMode, activeMode });

  if (op === 'create' && installMode === 'main') completeCreation(notice, draftId);
  if (draftId) replaceDraftWithInstalled(draftId, appId);
  if (action === 'none' || runId || (await isUserWriting())) return;
  useUIStore.getState().selectKivo(appId);
  if (op === 'create' && !draftId) void openInAppWindow(appId, appWindowRetryMs);
}

const makesWayFor = (draftId: string, appId: string) =>
  normalizeInstalledDraftAppId(draftId) === appId || isDraftUntouched(draftId);

/** A created app has its main copy. Ends the user's creation only if it is the one of this app. */
function completeCreation({ appId, runId }: AppInstalledNotice, draftId: string | null): void {
  const handedId = loadActiveSdkCreateSession()?.appId;
  if (handedId && (handedId === draftId || normalizeInstalledDraftAppId(handedId) === appId)) {
    markSdkCreateSessionDelivered(handedId, appId, runId);
  }
  const { sessions, setInstalling, setDone } = useBuildProgress.getState();
  const build = sessions.kivoagent;
  if (build?.op !== 'create' || (build.appId !== appId && build.appId !== draftId)) return;
  setInstalling('kivoagent', build.appId, build.agentId);
  setDone('kivoagent', build.appId, build.agentId);
}

function appWindowRetryMs(attempt: number): number | undefined {
  if (attempt >= APP_WINDOW_ATTEMPTS) return undefined;
  return attempt < 8 ? 250 : 500;
}
