// The model route that the authoring chat page is given, and how each kind of agent reaches it.
import { detectProviderByRouteBaseUrl } from '@kivostrell/model-catalog/lookups';
import { findShippedProvider, shippedProviders } from '@kivostrell/model-catalog/shipped';
import { type ConcreteProtocol, concreteProtocols } from '@kivostrell/protocol-proxy/protocols';
import { DEFAULT_CLI_ID } from '../../../../contracts/authoring/run-request.ts';
import type { AgentKind } from '../../../../contracts/authoring/server-routes.ts';
import { getProviders } from '../../../model-config/catalog-store.ts';
import type { EngineRouteConfig } from '../../../model-config/route-keys.ts';
import { DEFAULT_CREATE_CLI_CONFIG } from '../../../store/ui/create-cli-config.ts';

/** Every field comes from one source, so that a key never goes to another provider's host. */
export interface CreateRoute {
  cliId: string;
  model: string;
  protocol: ConcreteProtocol;
  /** Empty for the environment's route: the server has that key itself. */
  apiKey: string;
  /** Empty, not absent, because the page keeps the earlier value of an absent field. */
  baseUrl: string;
  endpointPath: string;
}

export interface CreateRunnerConfig extends CreateRoute {
  /** The real model, where `model` is a name that an outside agent accepts. */
  upstreamModel?: string;
  /** The server's own short calls always go straight to the provider. */
  understandingConfig: CreateRoute;
}

const PLACEHOLDER_MODEL = DEFAULT_CREATE_CLI_CONFIG.modelId;
const OPENAI_MODEL_RE = /^(?:gpt-|o[1-9]|chatgpt-)/i;

/** The provider's own endpoint for outside agents, if it has one. */
export function findAnthropicEndpoint(baseUrl: string): string | undefined {
  const provider = detectProviderByRouteBaseUrl(baseUrl, [...shippedProviders, ...getProviders()]);
  return provider?.protocols.find(({ protocol }) => protocol === 'anthropic')?.baseUrl;
}

/** Undefined for an empty or retired id. Repairs an id that a stale selection has doubled. */
function normalizeCreateModelId(modelId = ''): string | undefined {
  const id = modelId.trim();
  if (!id || id.toLowerCase() === 'gpt-5-codex') return undefined;
  const half = id.slice(0, id.length / 2);
  return half.length >= 4 && id === half + half ? half : id;
}

export function toCreateRoute(source: Partial<EngineRouteConfig>, apiKey: string): CreateRoute {
  const model = normalizeCreateModelId(source.model) ?? PLACEHOLDER_MODEL;
  const isOpenAi = source.provider === 'openai' || OPENAI_MODEL_RE.test(model);
  const named = concreteProtocols.find((protocol) => protocol === source.protocol);
  return {
    cliId: DEFAULT_CLI_ID,
    model,
    protocol: named ?? (isOpenAi ? 'openai-chat' : 'anthropic'),
    apiKey: apiKey.trim(),
    baseUrl: source.baseUrl?.trim() ?? '',
    endpointPath: source.endpointPath?.trim() ?? '',
  };
}

/** An outside agent speaks one protocol only. */
export const needsSidecar = (route: CreateRoute, agent: AgentKind): boolean =>
  agent === 'outside' && route.protocol !== 'anthropic' && route.apiKey !== '';

/** Our own agent calls any provider directly. `sidecarUrl` goes with `needsSidecar`. */
export function resolveCreateRunnerConfig(
  route: CreateRoute,
  agent: AgentKind,
  sidecarUrl?: string,
): CreateRunnerConfig {
  const direct = { ...route, understandingConfig: route };
  if (agent === 'own') return direct;
  const renamed = { ...direct, model: PLACEHOLDER_MODEL, upstreamModel: route.model };
  if (route.protocol === 'anthropic') {
    const isNative = !route.baseUrl || findShippedProvider(route.baseUrl)?.id === 'anthropic';
    return isNative ? direct : renamed;
  }
  const baseUrl = sidecarUrl ?? findAnthropicEndpoint(route.baseUrl);
  return baseUrl ? { ...renamed, protocol: 'anthropic', baseUrl, endpointPath: '' } : direct;
}
