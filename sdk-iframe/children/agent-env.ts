// Hands a request's model route to a coding agent. It travels in the environment, because
// arguments are visible to every local process.
import { routeEnv } from '@kivostrell/coding-agent/route';
import { chooseApiKey, type RequestRoute } from '../model-proxy/request-route.ts';
import type { ServerContext } from '../server/context.ts';

export const DEFAULT_AGENT_MODEL = 'claude-sonnet-4-5';
const LOOPBACK_NO_PROXY = ['127.0.0.1', 'localhost', '::1'];

/** Variables to lay over the server's own; those that are undefined must not be inherited. */
export function buildAgentEnv(
  { config, proxy }: Pick<ServerContext, 'config' | 'proxy'>,
  route: RequestRoute,
  run: { runId?: string; appId?: string } = {},
): NodeJS.ProcessEnv {
  const { protocol, baseUrl, endpointPath, upstreamModel } = route;
  const apiKey = chooseApiKey(route);
  const model = route.model || DEFAULT_AGENT_MODEL;
  const common = {
    KIVO_AGENT: config.agent,
    // An inherited key would go to whatever host the request names.
    KIVO_AGENT_ROUTE: undefined,
    ANTHROPIC_API_KEY: undefined,
    ANTHROPIC_AUTH_TOKEN: undefined,
    OPENAI_API_KEY: undefined,
    KIVOSTRELL_MODEL_API_KEY: undefined,
  };
  if (config.agent === 'own') {
    const address = { ...(baseUrl && { baseUrl }), ...(endpointPath && { endpointPath }) };
    return {
      ...common,
      ...routeEnv({ model: upstreamModel || model, apiKey, protocol, ...address }),
    };
  }
  const noProxy = mergeNoProxy([process.env.NO_PROXY, process.env.no_proxy]);
  const options: { env: NodeJS.ProcessEnv } = {
    env: {
      ANTHROPIC_API_KEY: apiKey || undefined,
      ANTHROPIC_BASE_URL: baseUrl || undefined,
      ANTHROPIC_MODEL: model,
      NO_PROXY: noProxy,
      no_proxy: noProxy,
    },
  };
  proxy.applyAnthropicCompatProxyToSdkOptions(options, {
    ...run,
    baseUrl,
    apiKey,
    model,
    upstreamModel,
  });
  return { ...common, ...options.env };
}

/** Loopback must stay reachable behind a system proxy. The first spelling of an entry is kept. */
export function mergeNoProxy(lists: (string | undefined)[]): string {
  const entries = [...lists, ...LOOPBACK_NO_PROXY]
    .flatMap((list) => list?.split(',') ?? [])
    .map((entry) => entry.trim());
  const names = entries.map((entry) => entry.toLowerCase());
  return entries
    .filter((entry, index) => entry && names.indexOf(entry.toLowerCase()) === index)
    .join(',');
}
