// Tells the provider's own API from a compatible gateway, and how an outside agent logs in to each.
import { findShippedProvider } from '@kivostrell/model-catalog/shipped';
import { DEFAULT_CLI_ID } from '../../contracts/authoring/run-request.ts';

interface EndpointRequest {
  cliId?: string | undefined;
  baseUrl?: string | undefined;
  model?: string | undefined;
  upstreamModel?: string | undefined;
  protocol?: string | undefined;
}

export type ModelEndpoint = ReturnType<typeof resolveModelEndpoint>;

/** These take their key only as a bearer token. */
const bearerTokenProviders = ['kimi', 'kimi-global'];
export const MODEL_VARIABLES = [
  'ANTHROPIC_MODEL',
  'ANTHROPIC_DEFAULT_OPUS_MODEL',
  'ANTHROPIC_DEFAULT_SONNET_MODEL',
  'ANTHROPIC_DEFAULT_HAIKU_MODEL',
  'CLAUDE_CODE_SUBAGENT_MODEL',
];

const hostOf = (baseUrl = '') => URL.parse(baseUrl)?.host ?? '';

const isThirdPartyAnthropicBaseUrl = (baseUrl = ''): boolean =>
  hostOf(baseUrl) !== '' && findShippedProvider(baseUrl)?.id !== 'anthropic';

export function resolveModelEndpoint(request: EndpointRequest) {
  const { cliId = DEFAULT_CLI_ID, baseUrl, model, upstreamModel, protocol } = request;
  const host = hostOf(baseUrl) || null;
  const sidecar = {
    kind: 'anthropic-compatible-proxy',
    host,
    upstreamModel: upstreamModel || model || null,
    protocol: protocol || 'anthropic-compatible-cli',
  };
  return {
    cliId,
    provider: cliId === DEFAULT_CLI_ID ? 'anthropic' : 'unknown',
    host,
    model: model || null,
    upstreamModel: upstreamModel || null,
    sidecar: isThirdPartyAnthropicBaseUrl(baseUrl) ? sidecar : null,
  };
}

export function buildAnthropicAuthEnv(
  request: EndpointRequest & { key?: string | undefined },
): Record<string, string> {
  const { key, baseUrl, model } = request;
  if (!key) return {};
  const takesToken = bearerTokenProviders.includes(findShippedProvider(baseUrl ?? '')?.id ?? '');
  const login = { [takesToken ? 'ANTHROPIC_AUTH_TOKEN' : 'ANTHROPIC_API_KEY']: key };
  if (!model || !isThirdPartyAnthropicBaseUrl(baseUrl)) return login;
  // A gateway has none of the other models that the agent would pick for its side tasks.
  const models = Object.fromEntries(MODEL_VARIABLES.map((name) => [name, model]));
  return { ...models, ENABLE_TOOL_SEARCH: 'false', ...login };
}
