// The model route travels in the environment: arguments are visible to every local process.
import type { ModelRoute } from '@kivostrell/kivoagent/interface';

export type AgentRoute = Omit<ModelRoute, 'provider'> & { provider?: string };

/** The variable that gives the built-in agent its route. */
export const routeEnv = (route: AgentRoute) => ({ KIVO_AGENT_ROUTE: JSON.stringify(route) });

/** Without `KIVO_AGENT_ROUTE`, reads the variables that an outside agent is given. */
export function readRoute(env: NodeJS.ProcessEnv, model: string | undefined): ModelRoute {
  const route = env.KIVO_AGENT_ROUTE ? parseRoute(env.KIVO_AGENT_ROUTE) : messagesRoute(env);
  const name = route.model || model || env.ANTHROPIC_MODEL;
  if (!name) throw new Error('INVALID_ROUTE: no model is configured');
  const provider = route.protocol?.startsWith('openai') ? 'openai' : 'anthropic';
  return {
    ...route,
    provider: route.provider || provider,
    model: name,
    apiKey: route.apiKey ?? '',
  };
}

function parseRoute(json: string): Partial<ModelRoute> {
  try {
    return { ...JSON.parse(json) };
  } catch {
    // The parser's own message would quote the key.
    throw new Error('INVALID_ROUTE: KIVO_AGENT_ROUTE is not valid JSON');
  }
}

function messagesRoute(env: NodeJS.ProcessEnv): Partial<ModelRoute> {
  const apiKey = env.ANTHROPIC_API_KEY || env.ANTHROPIC_AUTH_TOKEN;
  if (!apiKey) throw new Error('INVALID_ROUTE: no API key is configured');
  const baseUrl = env.ANTHROPIC_BASE_URL;
  return { apiKey, ...(baseUrl && { baseUrl, endpointPath: '/v1/messages' }) };
}

const secretName = /^KIVO_AGENT_ROUTE$|^ANTHROPIC_|API_?KEY|SECRET|PASSWORD|(^|_)TOKEN$/i;

/** The environment for a child process: without the route and without anything that holds a key. */
export function withoutSecrets(env: NodeJS.ProcessEnv, apiKey: string): Record<string, string> {
  // A short placeholder key also occurs inside ordinary values.
  const holdsKey = (value: string) => apiKey.length >= 12 && value.includes(apiKey);
  return Object.fromEntries(
    Object.entries(env).flatMap(([name, value]) =>
      value === undefined || secretName.test(name) || holdsKey(value) ? [] : [[name, value]],
    ),
  );
}
