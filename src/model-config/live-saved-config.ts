// Finds and deletes the saved route that is in use. Deleting it clears the live route too, or the
// next start would save it again with its key.
import { getProviders } from './catalog-store.ts';
import { restartWithoutRoute } from './engine-start.ts';
import { getKivoAgentRuntimeApi, noRoute, writeLiveApiKey, writeLiveRoute } from './live-config.ts';
import { readLiveRouteAndKey, withLiveRoute } from './route-keys.ts';
import { normalizeEngineRouteConfig } from './route-normalization.ts';
import {
  computeKeyFingerprint,
  computeRouteId,
  deleteReplacedConfig,
  deleteSavedConfig,
} from './saved-configs.ts';

export async function findLiveConfigId(): Promise<string | undefined> {
  const { route, apiKey } = await readLiveRouteAndKey();
  if (!route) return undefined;
  // The engine start saves the normalized route, so the id is computed from that.
  const started = apiKey ? normalizeEngineRouteConfig(route, getProviders()) : route;
  return computeRouteId({ ...started, keyFingerprint: computeKeyFingerprint(apiKey) });
}

/** Call it once the engine runs: if the user has only changed the key, the earlier config goes. */
export async function forgetReplacedKey(earlierId: string | undefined): Promise<void> {
  const currentId = await findLiveConfigId();
  if (earlierId && currentId) await deleteReplacedConfig(earlierId, currentId);
}

/** The agent has no model afterwards, unless the environment names one. A failure changes nothing. */
export async function deleteLiveConfig(id: string): Promise<void> {
  await withLiveRoute('exclusive', async () => {
    await writeLiveApiKey(getKivoAgentRuntimeApi(), '');
    writeLiveRoute(noRoute);
  });
  // First, because a start that is still under way saves its route again.
  await restartWithoutRoute();
  await deleteSavedConfig(id);
}
