import { bumpConfigVersion, setConfigured, useKivoAgentBridge } from '../store/bridge-store.ts';
import { startEngine } from './engine-start.ts';
import {
  engineRouteOfLive,
  getKivoAgentRuntimeApi,
  type LiveRouteValues,
  restoreLiveConfigBestEffort,
  snapshotLiveConfig,
  writeLiveApiKey,
  writeLiveRoute,
} from './live-config.ts';
import { withLiveRoute } from './route-keys.ts';

/**
 * Stores the route and starts the engine on it. An empty `apiKey` keeps the stored key. If a write
 * fails, this restores the previous route and throws.
 */
export async function makeRouteLive(route: LiveRouteValues, apiKey: string): Promise<void> {
  const api = getKivoAgentRuntimeApi();
  const snapshot = await snapshotLiveConfig(api, useKivoAgentBridge.getState().configured);
  try {
    await withLiveRoute('exclusive', async () => {
      writeLiveRoute(route);
      if (apiKey) await writeLiveApiKey(api, apiKey);
    });
  } catch (error) {
    await restoreLiveConfigBestEffort(snapshot, api);
    throw error;
  }
  const patch = { ...engineRouteOfLive(route), ...(apiKey && { apiKey }) };
  // This fails before the engine's first start, which reads the saved route anyway.
  await api?.kivoagentSetConfig?.(patch).catch(() => {});
  bumpConfigVersion();
  setConfigured(true);
  // A failed start shows in the engine status; the route stays saved.
  await startEngine().catch(() => false);
}
