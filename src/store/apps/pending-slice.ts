// Placeholders of apps that are being created, installed or updated. They have no entry and no files.
import type { StateCreator } from 'zustand';
import { resolveLocalizedString } from '../../../contracts/locales.ts';
import type { AppName } from './app-entry.ts';

export type PendingAppStatus =
  // Creation
  | 'creating'
  | 'pushing'
  | 'done'
  | 'failed'
  // Installation
  | 'sent'
  | 'reviewing'
  | 'confirming'
  | 'configuring'
  | 'installed'
  | 'install_failed'
  // Update
  | 'updating'
  | 'stalled';

type PendingAppKind = 'creating' | 'installing' | 'updating';

export interface PendingApp {
  app_id: string;
  app_name: string;
  color: string;
  status: PendingAppStatus;
  kind: PendingAppKind;
  /** Milliseconds since the epoch. */
  created_at: number;
  icpPhase?: string;
  /** A short progress line, shown in place of the generic status text. */
  icpPhaseMessage?: string;
  provider?: string;
}

export interface PendingSlice {
  pendingApps: PendingApp[];
  /** Adds the record, or merges it over the one with the same id. */
  setPendingApp(app: Omit<PendingApp, 'app_name'> & { app_name: AppName }): void;
  removePendingApp(appId: string): void;
  /** Drops the records that have ended or timed out. */
  syncApps(): void;
}

const PENDING_FAILED_LINGER_MS = 3_000;
const PENDING_TIMEOUT_MS = 300_000;
const RESTORE_AGE_MS = 3_600_000;

export const isFinished = (status: PendingAppStatus) => status === 'done' || status === 'installed';
export const isFailed = (status: PendingAppStatus) =>
  status === 'failed' || status === 'install_failed';

export const createPendingSlice: StateCreator<PendingSlice> = (set, get) => {
  const find = (appId: string) => get().pendingApps.find(({ app_id }) => app_id === appId);
  return {
    pendingApps: [],

    setPendingApp(fields) {
      const { pendingApps, removePendingApp } = get();
      const known = find(fields.app_id);
      if (isFinished(fields.status)) return removePendingApp(fields.app_id);
      const app: PendingApp = {
        ...known,
        ...fields,
        app_name: resolveLocalizedString(fields.app_name, 'en'),
        provider: fields.provider ?? 'kivoagent',
      };
      const index = known ? pendingApps.indexOf(known) : pendingApps.length;
      set({ pendingApps: pendingApps.toSpliced(index, 1, app) });
      if (!isFailed(app.status)) return;
      setTimeout(() => {
        // A retry may have replaced the record meanwhile.
        if (find(app.app_id) === app) removePendingApp(app.app_id);
      }, PENDING_FAILED_LINGER_MS);
    },

    removePendingApp(appId) {
      if (find(appId)) set({ pendingApps: withoutPending(get().pendingApps, [appId]) });
    },

    syncApps() {
      const isLive = ({ status, created_at }: PendingApp) =>
        !isFinished(status) &&
        !isFailed(status) &&
        Math.abs(Date.now() - created_at) <= PENDING_TIMEOUT_MS;
      const { pendingApps } = get();
      if (!pendingApps.every(isLive)) set({ pendingApps: pendingApps.filter(isLive) });
    },
  };
};

/** Returns the same list when it holds none of the ids. */
export function withoutPending(pendingApps: PendingApp[], appIds: string[]): PendingApp[] {
  const rest = pendingApps.filter(({ app_id }) => !appIds.includes(app_id));
  return rest.length === pendingApps.length ? pendingApps : rest;
}

/** Whether a stored record still means something after a restart. */
export const isRestorable = ({ status, created_at }: PendingApp): boolean =>
  status !== 'stalled' &&
  status !== 'configuring' &&
  Math.abs(Date.now() - created_at) < RESTORE_AGE_MS;
