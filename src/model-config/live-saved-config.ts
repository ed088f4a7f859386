// Finds and deletes the saved route that is in use. Deleting it clears the live route too, or the
// next start would save it again with its key.
import { concreteProtocols } from '@kivostrell/protocol-proxy/protocols';
import { isOneOf } from '../../contracts/records.ts';
import { getProviders } from './catalog-store.ts';
import { restartWithoutRoute } from './engine-start.ts';
import { getKivoAgentRuntimeApi, noRoute, writeLiveApiKey, writeLiveRoute } from './live-config.ts';
import { probeEndpoint } from './provider-clients.ts';
import { readLiveRouteAndKey, withLiveRoute } from './route-keys.ts';
import { normalizeEngineRouteConfig } from './route-normalization.ts';
import {
  computeKeyFingerprint,
  computeRouteId,
  deleteSavedConfig,
  differOnlyInKey,
  getSavedConfigApiKey,
  loadSavedConfigs,
  type SavedModelConfig,
} from './saved-configs.ts';

const PROBE_TIMEOUT_MS = 5000;

export async function findLiveConfigId(): Promise<string | undefined> {
  const { route, apiKey } = await readLiveRouteAndKey();
  if (!route) return undefined;
  // The engine start saves the normalized route, so the id is computed from that.
  const started = apiKey ? normalizeEngineRouteConfig(route, getProviders()) : route;
  return computeRouteId({ ...started, keyFingerprint: computeKeyFingerprint(apiKey) });
}

/**
 * Call it once the engine runs: if the user has only changed the key, since the provider refuses the earlier
 * one, the earlier config goes. Otherwise both stay, as for two accounts.
 */
export async function forgetRefusedKey(earlierId: string | undefined): Promise<void> {
  const currentId = await findLiveConfigId();
  const configs = await loadSavedConfigs();
  const earlier = configs.find(({ id }) => id === earlierId);
  const current = configs.find(({ id }) => id === currentId);
  if (!earlier || !current || !differOnlyInKey(earlier, current)) return;
  if (await isKeyRefused(earlier)) await deleteSavedConfig(earlier.id);
}

async function isKeyRefused({ id, baseUrl, protocol, endpointPath, model }: SavedModelConfig) {
  if (!baseUrl || !isOneOf(concreteProtocols, protocol)) return false;
  const apiKey = await getSavedConfigApiKey(id);
  const route = { baseUrl, protocol, endpointPath, model, apiKey, timeoutMs: PROBE_TIMEOUT_MS };
  const result = await probeEndpoint(route).catch(() => undefined);
  return result?.status === 401;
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
