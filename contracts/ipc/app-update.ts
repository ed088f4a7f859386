// Updates of installed apps.
import type { AppUpdateState, CheckResult, InstallUpdateResult } from '../install/update-state.ts';
import type { Failure } from './index.ts';
import { call, on } from './rows.ts';

export type PollReply =
  { ok: true; updates: CheckResult[] } | { ok: true; inFlight: true } | Failure;

/** `percent` is missing while nobody knows the size. */
export interface AppUpdateProgress {
  app_id: string;
  step: 'download' | 'install' | 'ended';
  percent?: number;
}

export type UpdatePromptReply = { ok: true; prompted: boolean } | Failure;

export interface AppUpdateCalls {
  /** Null for an app that follows no source. */
  'app-update:read': (request: { app_id: string }) => AppUpdateState | null;
  'app-update:check-now': () => PollReply;
  /** Offers the update that the last poll found, if any. */
  'app-update:check-on-launch': (request: { app_id: string }) => UpdatePromptReply;
  'app-update:install': (request: { update: CheckResult }) => InstallUpdateResult | Failure;
  'app-update:skip': (request: { app_id: string; version: string }) => { ok: true } | Failure;
}

export interface AppUpdatePushes {
  /** Never empty. */
  'app-update:available': CheckResult[];
  'app-update:installed': { app_id: string; version: string };
  'app-update:progress': AppUpdateProgress;
}

declare module './index.ts' {
  interface Calls extends AppUpdateCalls {}
  interface Pushes extends AppUpdatePushes {}
}

export const appUpdateApi = {
  appUpdateRead: call('app-update:read'),
  appUpdateCheckNow: call('app-update:check-now'),
  appUpdateCheckOnLaunch: call('app-update:check-on-launch'),
  appUpdateInstall: call('app-update:install'),
  appUpdateSkip: call('app-update:skip'),
  onAppUpdateAvailable: on('app-update:available'),
  onAppUpdateInstalled: on('app-update:installed'),
  onAppUpdateProgress: on('app-update:progress'),
};
