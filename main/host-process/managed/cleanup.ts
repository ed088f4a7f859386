import { appDownloadsDir } from './folders.ts';
import { removeFolder } from './install-artifact.ts';
import { releaseRuntimes, removeUnusedRuntimes } from './runtimes.ts';
import { releaseTools, removeUnusedTools } from './tools.ts';

export async function releaseDownloads(appId: string): Promise<void> {
  await Promise.all([
    removeFolder(appDownloadsDir(appId)),
    releaseRuntimes(appId),
    releaseTools(appId),
  ]);
}

export async function removeUnusedDownloads(): Promise<void> {
  await Promise.all([removeUnusedRuntimes(), removeUnusedTools()]);
}
