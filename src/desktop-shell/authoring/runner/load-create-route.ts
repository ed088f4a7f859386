import type { AgentKind } from '../../../../contracts/authoring/server-routes.ts';
import type { PublicEnvModelConfig } from '../../../../contracts/ipc/engine.ts';
import { desktopAPI } from '../../../desktop-api.ts';
import { getProviders } from '../../../model-config/catalog-store.ts';
import { readLiveRouteAndKey } from '../../../model-config/route-keys.ts';
import { normalizeEngineRouteConfig } from '../../../model-config/route-normalization.ts';
import { unwrapDecrypted } from '../../../model-config/safe-storage.ts';
import { loadCreateCliConfigMeta } from '../../../store/ui/create-cli-config.ts';
import { type CreateRoute, findAnthropicEndpoint, toCreateRoute } from './create-cli-routing.ts';

/**
 * The environment's route, else the main chat's, else the stored choice. Null if the user has not
 * set up a model. Never rejects.
 */
export async function loadCreateRoute(agent: AgentKind): Promise<CreateRoute | null> {
  const environment = await desktopAPI()
    ?.kivoagentGetEnvModelConfig?.()
    .catch(() => null);
  if (environment && canServerUse(environment, agent)) {
    return toCreateRoute(normalizeEngineRouteConfig(environment, getProviders()), '');
  }
  const { route, apiKey } = await readLiveRouteAndKey();
  if (route) return toCreateRoute(normalizeEngineRouteConfig(route, getProviders()), apiKey);

  const { modelId, baseUrl } = loadCreateCliConfigMeta();
  const key = await desktopAPI()
    ?.safeDecryptLoad?.('create-cli', 'api-key')
    .catch(() => null);
  const storedKey = unwrapDecrypted(key) ?? '';
  // Without either, the choice holds only defaults.
  return storedKey || baseUrl ? toCreateRoute({ model: modelId, baseUrl }, storedKey) : null;
}

/** The shell never sees the environment's key, so it cannot start a sidecar for that route. */
function canServerUse(environment: PublicEnvModelConfig, agent: AgentKind): boolean {
  const { hasApiKey, provider, baseUrl } = environment;
  const hasAddress = baseUrl || provider === 'anthropic' || provider === 'openai';
  if (!hasApiKey || !hasAddress) return false;
  if (agent === 'own' || toCreateRoute(environment, '').protocol === 'anthropic') return true;
  return findAnthropicEndpoint(baseUrl ?? '') !== undefined;
}
