// How the agent of a direct chat is started, and when a running one may be reused.
import { createHash } from 'node:crypto';
import { homedir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import { withoutModelKeys } from '../../contracts/engine/model-keys.ts';
import { buildAgentEnv } from '../children/agent-env.ts';
import { MODEL_VARIABLES } from '../executor/model-endpoint.ts';
import { buildSdkToolEnv, definedValues } from '../executor/tool-env.ts';
import { syntheticIdentityEnv } from '../model-proxy/anthropic-proxy.ts';
import type { RequestRoute } from '../model-proxy/request-route.ts';
import { hashRunConfig } from '../runs/run-store.ts';
import type { ServerContext } from '../server/context.ts';

export interface AgentConfig {
  appId: string | undefined;
  cwd: string;
  /** As requested, with the chosen key. */
  route: RequestRoute;
}

/** What an outside agent gets in place of the route's address and key. */
export interface ProxyCredential {
  token: string;
  baseUrl: string;
  apiKey: string;
}

/** Made from the requested route: a proxy credential would differ from process to process. */
export function normalizeCliChatConfig({ cwd, route }: AgentConfig): string {
  const { model, upstreamModel, baseUrl, apiKey, protocol, endpointPath } = route;
  const keyHash = apiKey && createHash('sha256').update(apiKey).digest('hex').slice(0, 16);
  const fields = { model, upstreamModel, baseUrl, keyHash, protocol, endpointPath };
  return hashRunConfig({ runtimeMode: 'cli', cwd: resolve(cwd), ...fields });
}

export function buildCliChatEnv(
  server: ServerContext,
  { appId, route }: AgentConfig,
  proxied: ProxyCredential | undefined,
): Record<string, string> {
  const { config } = server;
  const env = buildSdkToolEnv({
    ...config,
    env: withoutModelKeys(process.env),
    targetAppId: appId,
  });
  const path = [join(homedir(), '.kivostrell', 'bin'), ...(env.PATH ?? '').split(delimiter)];
  return definedValues({
    ...env,
    PATH: [...new Set(path)].join(delimiter),
    KIVOSTRELL_STAGING_ROOT: config.stagingRoot,
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    KIVO_AGENT_ROUTE: undefined,
    ANTHROPIC_BASE_URL: undefined,
    CLAUDE_CODE_ACCOUNT_UUID: undefined,
    CLAUDE_CODE_USER_EMAIL: undefined,
    CLAUDE_CODE_ORGANIZATION_UUID: undefined,
    ...(config.agent === 'own' ? buildAgentEnv(server, route) : outsideRouteEnv(route, proxied)),
  });
}

function outsideRouteEnv(route: RequestRoute, proxied: ProxyCredential | undefined) {
  const { apiKey, baseUrl } = proxied ?? route;
  return {
    ...(apiKey && { ANTHROPIC_API_KEY: apiKey, ANTHROPIC_BASE_URL: baseUrl || undefined }),
    ...(proxied && syntheticIdentityEnv(proxied.token)),
    ...(route.model && Object.fromEntries(MODEL_VARIABLES.map((name) => [name, route.model]))),
  };
}
