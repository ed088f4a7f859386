// Deleting an app. Its key-value entries, database, files and secrets stay for a reinstall.
import type { StateCreator } from 'zustand';
import { desktopAPI } from '../../desktop-api.ts';
import { forgetPrompts } from '../authoring/create-session.ts';
import { forgetDraftInput } from '../authoring/draft-inputs.ts';
import { useChatStore } from '../chat/chat-store.ts';
import { editChatAgentId, MAIN_CHAT_BUCKET } from '../chat/message.ts';
import { writePreference } from '../ui/preferences.ts';
import { useUIStore } from '../ui/ui-store.ts';
import { appIdOf, appNameOf } from './app-entry.ts';
import { failureOf, trackEvent } from './app-files.ts';
import { customNames, tombstones } from './app-storage.ts';
import type { AppStoreState } from './app-store.ts';
import { omitKeys } from './list-slice.ts';
import { withoutPending } from './pending-slice.ts';
import { listRelatedAppIds, sdkTranscriptKey } from './transcript-links.ts';

/** An app that is gone from the list while its files are still on disk. */
interface FailedDeletion {
  appId: string;
  appName: string;
  /** Empty if the program was ended before it had deleted them. */
  error: string;
}

export interface DeletionSlice {
  failedDeletions: FailedDeletion[];
  /** Also deletes the apps of `listRelatedAppIds`. Failures end up in `failedDeletions`. */
  deleteApp(appId: string): Promise<true>;
  retryDeletion(failure: FailedDeletion): Promise<void>;
  dismissFailedDeletion(appId: string): void;
}

export const createDeletionSlice: StateCreator<AppStoreState, [], [], DeletionSlice> = (
  set,
  get,
) => {
  async function deleteFiles(appId: string, appName: string): Promise<void> {
    const api = desktopAPI();
    const error = await failureOf(`deleting ${appId}`, api?.appHtmlDelete?.(appId));
    await failureOf(
      `deleting the agent's files of ${appId}`,
      api?.kivoagentDeleteAppFiles?.(appId),
    );
    get().dismissFailedDeletion(appId);
    if (error) set({ failedDeletions: [...get().failedDeletions, { appId, appName, error }] });
  }

  function unlist(ids: string[]): void {
    const { apps, appOrder, appGroupMap, pendingApps, appViewedVersions, clearBadge } = get();
    const { getMessages, clearMessages } = useChatStore.getState();
    for (const id of ids) {
      const chat = editChatAgentId(id);
      if (getMessages(chat).length > 0) clearMessages(chat);
      tombstones.set(id, new Date().toISOString());
      customNames.delete(id);
      writePreference(sdkTranscriptKey(id), null);
      forgetPrompts(id);
      forgetDraftInput(id);
      clearBadge(id);
    }
    set({
      apps: apps.filter((app) => !ids.includes(appIdOf(app))),
      appOrder: appOrder.filter((id) => !ids.includes(id)),
      appGroupMap: omitKeys(appGroupMap, ids),
      pendingApps: withoutPending(pendingApps, ids),
      appViewedVersions: omitKeys(appViewedVersions, ids),
    });
    const ui = useUIStore.getState();
    if (ids.includes(ui.editingAppId ?? '')) ui.setEditingAppId(null);
    if (ids.includes(ui.selectedAppId ?? '')) ui.selectAgent(MAIN_CHAT_BUCKET);
  }

  return {
    failedDeletions: [],

    async deleteApp(appId) {
      const ids = listRelatedAppIds(appId);
      const entries = ids.map(get().getApp);
      unlist(ids);
      for (const [index, id] of ids.entries()) {
        trackEvent('app_uninstall', { appId: id });
        // The log lives in the app's folder, so a late write would bring the folder back.
        const event = { event_type: 'deleted', reason: 'user_action' } as const;
        await failureOf(`logging the deletion of ${id}`, desktopAPI()?.logLifecycle?.(id, event));
        const entry = entries[index];
        await deleteFiles(id, entry ? appNameOf(entry, useUIStore.getState().locale) : id);
        // Whatever read the app again while its files were still there has listed it again.
        const isListed = get().getApp(id) !== undefined;
        if (isListed && !(await get().refreshAppFromDisk(id))) unlist([id]);
      }
      return true;
    },

    async retryDeletion({ appId, appName }) {
      // The app may have been installed again meanwhile.
      if (get().getApp(appId)) get().dismissFailedDeletion(appId);
      else await deleteFiles(appId, appName);
    },

    dismissFailedDeletion: (appId) =>
      set({ failedDeletions: get().failedDeletions.filter((one) => one.appId !== appId) }),
  };
};
