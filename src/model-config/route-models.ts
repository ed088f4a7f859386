// The models of the live route: listing them, and switching between them.
import type { ProtocolKind, ProviderEntry } from '@kivostrell/model-catalog/types';
import { parseJson } from '../../contracts/markers/grammar.ts';
import { desktopAPI } from '../desktop-api.ts';
import { readPreference, writePreference } from '../store/ui/preferences.ts';
import { readRouteValue, writeRouteValue } from '../store/ui/route-values.ts';
import {
  filterModelIdsByProvider,
  findKnownProvider,
  findProviderByLegacyLabel,
  isOnProviderHost,
  modelIds,
  resolveModelListUrl,
} from './catalog-migration.ts';
import { getOnboardingProviders } from './catalog-store.ts';
import { refreshContextMeta } from './engine-start.ts';
import { readLiveApiKey, withLiveRoute } from './route-keys.ts';

function readRouteIdentity() {
  const label = readRouteValue('kivoagent-provider-label');
  const baseUrl = readRouteValue('kivoagent-base-url');
  const protocol = (readRouteValue('kivoagent-protocol') || undefined) as ProtocolKind | undefined;
  const cacheKey = `kivoagent-models-${label}-${baseUrl || 'default'}-${protocol ?? 'default'}`;
  return { label, baseUrl, protocol, cacheKey };
}

export function readCachedModels(): string[] {
  const cached = parseJson(readPreference(readRouteIdentity().cacheKey) ?? '');
  return Array.isArray(cached) ? cached.filter((id) => typeof id === 'string') : [];
}

/** Asks the provider and refreshes the cache. Empty without a key or an answer. */
export async function fetchRouteModels(): Promise<string[]> {
  const route = await withLiveRoute('shared', async () => ({
    ...readRouteIdentity(),
    apiKey: await readLiveApiKey(),
  }));
  if (!route.apiKey) return [];
  const { label, baseUrl, cacheKey } = route;
  const providers = getOnboardingProviders();
  const provider =
    findProviderByLegacyLabel(providers, label) ?? findKnownProvider(baseUrl, providers);
  // Such a provider's server lists no models, or those of its other products.
  const isListFixed = provider?.disableDynamicModels && isOnProviderHost(provider, baseUrl);
  const ids = isListFixed ? modelIds(provider) : await listLiveModels(route, provider);
  if (ids.length > 0) writePreference(cacheKey, JSON.stringify(ids));
  return ids;
}

async function listLiveModels(
  { label, baseUrl, protocol, apiKey }: ReturnType<typeof readRouteIdentity> & { apiKey: string },
  provider: ProviderEntry | undefined,
): Promise<string[]> {
  const modelsUrl = provider && resolveModelListUrl(provider, baseUrl, protocol);
  const isAnthropic = protocol === 'anthropic' || /anthropic|claude/i.test(label);
  const listed = await desktopAPI()?.fetchModels?.({
    baseUrl: baseUrl || (isAnthropic ? 'https://api.anthropic.com' : 'https://api.openai.com/v1'),
    apiKey,
    isAnthropic,
    ...(modelsUrl && { modelsUrl }),
  });
  return filterModelIdsByProvider(provider, listed ?? [], { customBaseUrl: baseUrl });
}

/** Changes the model of the running engine without a restart. Throws if the engine refuses. */
export async function hotSwapKivoAgentModel(model: string): Promise<void> {
  await withLiveRoute('exclusive', async () => {
    const answer = await desktopAPI()?.kivoagentSetConfig?.({ model });
    // Without an engine, the next start takes the model from the route.
    if (answer?.ok === false && answer.error !== 'Engine not started') {
      throw new Error(answer.error);
    }
    writeRouteValue('kivoagent-model', model);
  });
  await refreshContextMeta();
}
