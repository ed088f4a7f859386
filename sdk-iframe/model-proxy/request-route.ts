// Reads the model route that a request carries, and finds its endpoint and key.
import { isLoopbackHost } from '@kivostrell/node-kit/loopback-host';
import { type ConcreteProtocol, endpointSuffixes } from '@kivostrell/protocol-proxy/protocols';
import { DEFAULT_CLI_ID } from '../../contracts/authoring/run-request.ts';
import { buildApiEndpointUrl } from './api-endpoint.ts';

/** Fields that the request left out are empty. */
export interface RequestRoute {
  cliId: string;
  protocol: ConcreteProtocol;
  model: string;
  upstreamModel: string;
  apiKey: string;
  baseUrl: string;
  endpointPath: string;
}

const anthropicHost = /(^|\.)anthropic\.com$/;
const openAiHost = /(^|\.)openai\.com$/;

export function readRequestRoute(body: Record<string, unknown>): RequestRoute {
  const text = (field: string) => (typeof body[field] === 'string' ? body[field].trim() : '');
  return {
    cliId: text('cliId').toLowerCase() || DEFAULT_CLI_ID,
    protocol: normalizeProtocol(text('protocol').toLowerCase()),
    model: text('model'),
    upstreamModel: text('upstreamModel'),
    apiKey: text('apiKey'),
    baseUrl: text('baseUrl'),
    endpointPath: text('endpointPath'),
  };
}

function normalizeProtocol(name: string): ConcreteProtocol {
  if (name === '' || name === 'anthropic') return 'anthropic';
  return name === 'openai-responses' ? name : 'openai-chat';
}

export const findCliIdError = ({ cliId }: RequestRoute): string | undefined =>
  cliId === DEFAULT_CLI_ID ? undefined : `unsupported cliId '${cliId}'`;

/** Throws if the base URL or the endpoint path is unusable. */
export function endpointOf({ protocol, baseUrl, endpointPath }: RequestRoute): string {
  const provider = protocol === 'anthropic' ? 'api.anthropic.com' : 'api.openai.com';
  const defaultPath = endpointSuffixes[protocol];
  return buildApiEndpointUrl(baseUrl, `https://${provider}`, defaultPath, endpointPath);
}

/** False for a gateway that only speaks Anthropic's protocol. */
export function isNativeAnthropicRoute({ baseUrl }: RequestRoute): boolean {
  const host = hostnameOf(baseUrl);
  return !baseUrl || anthropicHost.test(host) || isLoopbackHost(host);
}

/** A key from the environment goes only to its own provider or to loopback. Empty if there is none. */
export function chooseApiKey(route: RequestRoute, env = process.env): string {
  if (route.apiKey) return route.apiKey;
  if (isEnvironmentRoute(route, env)) return env.KIVOSTRELL_MODEL_API_KEY ?? '';
  const hosts = [endpointOf(route), ...(route.baseUrl ? [route.baseUrl] : [])].map(hostnameOf);
  const keyFor = (provider: RegExp, key: string | undefined) =>
    hosts.every((host) => provider.test(host) || isLoopbackHost(host)) ? key : undefined;
  const openAiKey = route.protocol !== 'anthropic' && keyFor(openAiHost, env.OPENAI_API_KEY);
  return openAiKey || keyFor(anthropicHost, env.ANTHROPIC_API_KEY) || '';
}

/** The desktop's own route from the environment, whose key the shell never sees. */
function isEnvironmentRoute(route: RequestRoute, env: NodeJS.ProcessEnv): boolean {
  const { KIVOSTRELL_MODEL_API_KEY, KIVOSTRELL_MODEL_BASE_URL, KIVOSTRELL_MODEL_PROVIDER } = env;
  const own = KIVOSTRELL_MODEL_BASE_URL || `https://api.${KIVOSTRELL_MODEL_PROVIDER}.com`;
  const addresses = [endpointOf(route), ...(route.baseUrl ? [route.baseUrl] : [])];
  const isOwn = (address: string) => URL.parse(address)?.origin === URL.parse(own)?.origin;
  return Boolean(KIVOSTRELL_MODEL_API_KEY) && addresses.every(isOwn);
}

export const hostnameOf = (url: string): string => URL.parse(url)?.hostname ?? '';
