// Answers questions about the provider catalog. It keeps no state and never returns a key.
import {
  detectProviderByApiKey,
  detectProviderByRouteBaseUrl,
  findModel,
  findProviderById,
  getSupportedProtocols,
  type ProtocolKind,
  type ProviderEntry,
  resolveEndpoint,
} from '@kivostrell/model-catalog';
import type {
  CreateRunnerConfig,
  CreateRunnerConfigRequest,
} from '../../contracts/ipc/model-route.ts';
import { handleOrReject } from '../ipc/registry.ts';
import type { CatalogService } from './catalog-service.ts';

type Providers = readonly ProviderEntry[];

export function registerModelServiceIPC(catalogs: Pick<CatalogService, 'get'>): void {
  const getProviders = async () => (await catalogs.get())?.providers ?? [];
  handleOrReject('model-service:get-catalog', async () => {
    const catalog = await catalogs.get();
    const providerCount = catalog?.providers.length ?? 0;
    const dataVersion = catalog?.data_version ?? null;
    return { ok: true as const, data: { catalog, providerCount, dataVersion } };
  });
  handleOrReject('model-service:detect-provider', async (request) => {
    const providers = await getProviders();
    const { baseUrl, apiKey } = request ?? {};
    const byBaseUrl = findProvider({ baseUrl }, providers) ?? null;
    const byApiKey = findProvider({ apiKey }, providers) ?? null;
    return { ok: true as const, data: { byBaseUrl, byApiKey } };
  });
  handleOrReject('model-service:create-runner-config', async (request) => ({
    ok: true as const,
    data: createRunnerConfig(request ?? {}, await getProviders()),
  }));
}

/** The catalog only fills in what the request leaves out. */
function createRunnerConfig(
  request: CreateRunnerConfigRequest,
  providers: Providers,
): CreateRunnerConfig {
  const { modelId } = request;
  const provider = findProvider(request, providers);
  const model = provider && modelId ? findModel(provider, modelId) : undefined;
  const protocol =
    request.protocol || model?.defaultProtocol || (provider && getSupportedProtocols(provider)[0]);
  return {
    ok: true,
    providerId: provider?.id ?? request.providerId,
    modelId: model?.id ?? modelId,
    baseUrl: request.baseUrl || (provider && protocol && findBaseUrl(provider, modelId, protocol)),
    protocol,
    apiKeySource: request.apiKey ? 'provided' : 'missing',
  };
}

/** Only the first given field counts. */
function findProvider(request: CreateRunnerConfigRequest, providers: Providers) {
  const { providerId, baseUrl, apiKey } = request;
  if (providerId) return findProviderById(providers, providerId);
  if (baseUrl) return detectProviderByRouteBaseUrl(baseUrl, providers);
  return apiKey ? detectProviderByApiKey(apiKey, providers) : undefined;
}

function findBaseUrl(provider: ProviderEntry, modelId: string | undefined, protocol: string) {
  try {
    return resolveEndpoint(provider, modelId, protocol as ProtocolKind).baseUrl;
  } catch {
    return undefined;
  }
}
