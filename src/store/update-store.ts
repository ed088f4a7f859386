// The state of the desktop's own update, for the settings page and every layout's indicator.
import { create } from 'zustand';
import type { ManualMigrationState } from '../../contracts/ipc/desktop-update.ts';
import {
  coerceUpdateProgress,
  createPendingUpdateProgress,
  type UpdateDownloadProgress,
} from '../../contracts/update-progress.ts';
import { desktopAPI } from '../desktop-api.ts';

export type UpdateStatus =
  | { kind: 'none' }
  | { kind: 'downloading'; progress: UpdateDownloadProgress }
  | { kind: 'failed'; error: string }
  | { kind: 'ready'; version: string }
  | { kind: 'manual'; migration: ManualMigrationState };

export const useUpdateStore = create<{ status: UpdateStatus }>(() => ({
  status: { kind: 'none' },
}));

const show = (status: UpdateStatus) => useUpdateStore.setState({ status });

export function watchDesktopUpdate(): void {
  const api = desktopAPI();
  api?.onUpdateAvailable?.(() =>
    show({ kind: 'downloading', progress: createPendingUpdateProgress() }),
  );
  api?.onUpdateProgress?.((report) =>
    show({ kind: 'downloading', progress: coerceUpdateProgress(report) }),
  );
  api?.onUpdateDownloaded?.((version) => show({ kind: 'ready', version }));
  api?.onUpdateManualMigrationRequired?.((migration) => show({ kind: 'manual', migration }));
  api?.onUpdateDownloadError?.((error) => {
    show({ kind: 'failed', error });
    // An earlier download may still be ready to install.
    void refreshUpdateStatus();
  });
  void refreshUpdateStatus();
}

/** Catches up after a reload, and after the main process has cleared an update without a push. */
export async function refreshUpdateStatus(): Promise<void> {
  const before = useUpdateStore.getState().status;
  const state = await desktopAPI()
    ?.getUpdateState?.()
    .catch(() => undefined);
  // A push that arrived meanwhile is newer.
  if (!state || useUpdateStore.getState().status !== before) return;
  if (state.manualMigration) show({ kind: 'manual', migration: state.manualMigration });
  else if (state.pendingVersion) show({ kind: 'ready', version: state.pendingVersion });
  else if (state.progress) show({ kind: 'downloading', progress: state.progress });
  else if (before.kind !== 'failed') show({ kind: 'none' });
}

export const dismissUpdateFailure = () =>
  useUpdateStore.getState().status.kind === 'failed' && show({ kind: 'none' });

export const installUpdate = () => desktopAPI()?.installUpdate?.();

/** Downloads the installer, or opens it if it is there. Its progress arrives as pushes. */
export const getManualInstaller = () => void desktopAPI()?.downloadManualInstaller?.();
