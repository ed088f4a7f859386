// Updates of the desktop itself. One update pushes `update-available`, then progress, then
// `update-downloaded`, `update-download-error` or a manual migration.
import type { UpdateDownloadProgress } from '../update-progress.ts';
import type { Failure } from './index.ts';
import { call, on, send, value } from './rows.ts';

export type ManualMigrationReason =
  'team-id-changed' | 'bundle-id-changed' | 'signature-unverified';

export interface ManualInstallerDownload {
  state: 'idle' | 'downloading' | 'downloaded' | 'opened' | 'error';
  /** A whole percentage. */
  progress: number | null;
  filePath?: string;
  error?: string;
}

/** macOS cannot install this version in place, so the user installs it from a disk image. */
export interface ManualMigrationState {
  version: string;
  reason: ManualMigrationReason;
  currentTeamId?: string;
  targetTeamId?: string;
  dmgUrl?: string;
  download: ManualInstallerDownload;
}

export interface UpdateState {
  progress: UpdateDownloadProgress | null;
  /** Downloaded, verified and ready to install. */
  pendingVersion: string | null;
  manualMigration: ManualMigrationState | null;
}

export type UpdateCheckReply =
  | { ok: true; hasUpdate: boolean; currentVersion: string; remoteVersion?: string }
  | (Failure & { dev?: true });

export type UpdateChannel = 'latest' | 'beta';

export interface DesktopUpdateCalls {
  'check-update': () => UpdateCheckReply;
  'get-pending-update': () => string | null;
  'get-app-version': () => string;
  'get-update-state': () => UpdateState;
  'download-manual-installer': () => { ok: boolean; state: ManualMigrationState | null } | Failure;
  'open-downloaded-manual-installer': () => { ok: true; state: ManualMigrationState } | Failure;
  'clear-bad-update-cache': () => { ok: true } | Failure;
  'update-channel:get': () => { beta: boolean };
  'update-channel:set': (preference?: { beta?: boolean }) => {
    ok: true;
    beta: boolean;
    channel: UpdateChannel;
  };
}

export interface DesktopUpdateSends {
  'install-update': () => void;
}

export interface DesktopUpdatePushes {
  'update-available': string;
  'update-progress': UpdateDownloadProgress;
  'update-downloaded': string;
  /** The error's message. */
  'update-download-error': string;
  'update-manual-migration-required': ManualMigrationState;
}

declare module './index.ts' {
  interface Calls extends DesktopUpdateCalls {}
  interface Sends extends DesktopUpdateSends {}
  interface Pushes extends DesktopUpdatePushes {}
}

export const desktopUpdateApi = {
  hasUpdateFeed: value('hasUpdateFeed'),
  checkForUpdate: call('check-update'),
  installUpdate: send('install-update'),
  getPendingUpdate: call('get-pending-update'),
  getAppVersion: call('get-app-version'),
  getUpdateState: call('get-update-state'),
  downloadManualInstaller: call('download-manual-installer'),
  openDownloadedManualInstaller: call('open-downloaded-manual-installer'),
  clearBadUpdateCache: call('clear-bad-update-cache'),
  getUpdateChannel: call('update-channel:get'),
  setUpdateChannel: call('update-channel:set'),
  onUpdateAvailable: on('update-available'),
  onUpdateProgress: on('update-progress'),
  onUpdateDownloaded: on('update-downloaded'),
  onUpdateDownloadError: on('update-download-error'),
  onUpdateManualMigrationRequired: on('update-manual-migration-required'),
};
