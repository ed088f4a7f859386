import { bootLog } from '../../core/boot-diagnostics.ts';
import { lazy } from '../../core/lazy.ts';
import type { Disposer } from '../../core/shutdown.ts';

const thumbnails = lazy(() => import('./thumbnails.ts'));

export async function watchGpuMemory(): Promise<Disposer | undefined> {
  if (process.platform !== 'darwin') {
    bootLog('[gpu-health] skipped — not macOS');
    return undefined;
  }
  return (await import('./gpu-health-monitor.ts')).startGpuHealthMonitor();
}

export async function maybeStartSpike(): Promise<Disposer | undefined> {
  if (process.env.WCV_SPIKE !== '1') return undefined;
  return (await import('./spike-harness.ts')).startSpikeHarness();
}

export async function removeOrphanThumbnails(): Promise<void> {
  const { loadAllAppIndex } = await import('../../app-index/index-database.ts');
  const installed = loadAllAppIndex().map(({ app_id }) => app_id);
  const { deleted, kept } = await (await thumbnails.load()).runThumbnailGC(installed);
  if (deleted.length === 0) return;
  console.log(`[wcv-thumb-gc] cleared ${deleted.length} orphan thumbnails (kept ${kept})`);
}

export const clearThumbnail = async (appId: string) =>
  (await thumbnails.load()).clearThumbnail(appId);
