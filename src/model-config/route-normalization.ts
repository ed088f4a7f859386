// Repairs stored routes of shapes that no longer work, before the engine gets them. A protocol that
// the user chose is never overridden.
import { detectProviderByRouteBaseUrl, findModel } from '@kivostrell/model-catalog/lookups';
import type { Endpoint, ProtocolKind, ProviderEntry } from '@kivostrell/model-catalog/types';
import { withoutEndSlashes } from '../../contracts/end-slashes.ts';
import type { EngineRouteConfig } from './route-keys.ts';

type Providers = readonly ProviderEntry[];

const deepSeekDomain = 'deepseek.com';

export function normalizeEngineRouteConfig(
  config: EngineRouteConfig,
  providers?: Providers,
): EngineRouteConfig {
  if (!config.baseUrl) return config;
  return (
    repairDrift(config, providers) ??
    completeAnthropicRoute(config, providers) ??
    cleanUpDeepSeek(config) ??
    config
  );
}

const isOpenAIShaped = ({ provider }: EngineRouteConfig) =>
  provider === 'openai' || provider === 'custom';

const hasOpenAIProtocol = ({ protocol }: EngineRouteConfig) =>
  protocol === 'openai-chat' || protocol === 'openai-responses';

/** Undefined for another host. */
function deepSeekUrlOf(baseUrl: string | undefined): { origin: string; path: string } | undefined {
  const url = URL.parse(baseUrl ?? '');
  if (!url || !`.${url.hostname}`.endsWith(`.${deepSeekDomain}`)) return undefined;
  return { origin: url.origin, path: withoutEndSlashes(url.pathname) };
}

/** Fixes a route whose URL belongs to one protocol while it names the other. */
function repairDrift(
  config: EngineRouteConfig,
  providers?: Providers,
): EngineRouteConfig | undefined {
  const { baseUrl = '', protocol } = config;
  const hasDrifted = isOpenAIShaped(config) && protocol === 'anthropic';
  if (!hasDrifted || deepSeekUrlOf(baseUrl)?.path !== '/v1') return undefined;
  const provider = providers && detectProviderByRouteBaseUrl(baseUrl, providers);
  const path = chatPathOf(provider, 'openai-chat') ?? ownChatPath(config) ?? '/chat/completions';
  return {
    ...config,
    provider: 'openai',
    protocol: 'openai-chat',
    endpointPath: pathBelow('/v1', path),
  };
}

function ownChatPath({ endpointPath }: EngineRouteConfig): string | undefined {
  const path = endpointPath?.trim() ?? '';
  return /(^|\/)chat\/completions$/i.test(path) ? path : undefined;
}

function pathBelow(basePath: string, path: string): string {
  const full = path.startsWith('/') ? path : `/${path}`;
  if (full === basePath) return '/';
  return full.startsWith(`${basePath}/`) ? full.slice(basePath.length) : full;
}

const endpointOf = (provider: ProviderEntry | undefined, protocol: ProtocolKind) =>
  provider?.protocols.find((entry) => entry.protocol === protocol);

const chatPathOf = (provider: ProviderEntry | undefined, protocol: ProtocolKind) =>
  pathOf(endpointOf(provider, protocol));
const pathOf = (endpoint: Endpoint | undefined) =>
  endpoint?.endpointPath || endpoint?.path || undefined;

/** Several products may share a host, each with a path of its own. */
function completeAnthropicRoute(
  config: EngineRouteConfig,
  providers?: Providers,
): EngineRouteConfig | undefined {
  if (!providers || hasOpenAIProtocol(config)) return undefined;
  try {
    const provider = detectProviderByRouteBaseUrl(config.baseUrl ?? '', providers);
    const endpoint = endpointOf(provider, 'anthropic');
    if (!provider || !endpoint) return undefined;
    const isAnthropic =
      config.protocol === 'anthropic' ||
      config.provider === 'anthropic' ||
      endpoint.isDefault === true ||
      findModel(provider, config.model)?.defaultProtocol === 'anthropic';
    if (!isAnthropic) return undefined;
    const endpointPath = pathOf(endpoint) ?? config.endpointPath;
    return { ...config, protocol: 'anthropic', endpointPath };
  } catch (error) {
    console.warn(
      '[route-normalization] catalog-aware normalize skipped (catalog read failed):',
      error,
    );
    return undefined;
  }
}

const anthropicPaths = [
  '',
  '/messages',
  '/v1/messages',
  '/anthropic',
  '/anthropic/v1',
  '/anthropic/v1/messages',
];
const openAIPaths = ['', '/anthropic', '/anthropic/v1'];

function cleanUpDeepSeek(config: EngineRouteConfig): EngineRouteConfig | undefined {
  const url = deepSeekUrlOf(config.baseUrl);
  if (!url || hasOpenAIProtocol(config)) return undefined;
  if (config.protocol === 'anthropic' || config.provider === 'anthropic') {
    if (!anthropicPaths.includes(url.path)) return undefined;
    return {
      ...config,
      provider: 'anthropic',
      baseUrl: `${url.origin}/anthropic`,
      protocol: 'anthropic',
      endpointPath: '/anthropic/v1/messages',
    };
  }
  if (!isOpenAIShaped(config) || !openAIPaths.includes(url.path)) return undefined;
  const { protocol: _protocol, endpointPath: _endpointPath, ...route } = config;
  return { ...route, baseUrl: `${url.origin}/v1` };
}
