import { existsSync } from 'node:fs';
import { endAllTrees } from '@kivostrell/node-kit/process-tree';
import type { CreateViewCompanion } from '../app-views/companion.ts';
import type { Disposer } from '../core/shutdown.ts';
import { appDownloadsRoot, hostBinariesRoot, runtimesRoot } from './managed/folders.ts';
import { endAppProcesses, processesByApp } from './open-apps.ts';

export { endAppProcesses };

/** At exit there is no time left for a grace period. */
export const start = (): Disposer => endAllTrees;

export const createViewCompanion: CreateViewCompanion = ({ appId }) => ({
  isBusy: () => processesByApp.get(appId)?.isBusy ?? false,
  dispose: () => endAppProcesses(appId),
});

export const listProcesses = (appId: string) =>
  processesByApp.get(appId)?.list() ?? { streams: [], daemons: [] };

export async function releaseDownloads(appId: string): Promise<void> {
  if (hasDownloads()) await (await import('./managed/cleanup.ts')).releaseDownloads(appId);
}

export async function removeUnusedDownloads(): Promise<void> {
  if (hasDownloads()) await (await import('./managed/cleanup.ts')).removeUnusedDownloads();
}

const hasDownloads = () =>
  [runtimesRoot(), hostBinariesRoot(), appDownloadsRoot()].some((folder) => existsSync(folder));
