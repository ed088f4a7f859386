// Turns a request's model route into agent options, describes them, and starts queries.
import { withoutModelKeys } from '../../contracts/engine/model-keys.ts';
import { buildAgentEnv } from '../children/agent-env.ts';
import { chooseApiKey, type RequestRoute } from '../model-proxy/request-route.ts';
import type { ServerContext } from '../server/context.ts';
import { resolveAuthoringEnvironment } from './environment.ts';
import { resolveModelEndpoint } from './model-endpoint.ts';
import { type QueryRequest, runQuery, type SdkQuery } from './run-query.ts';
import {
  buildSdkOptions,
  resolveSettingSources,
  type SdkOptions,
  type SdkOptionsRequest,
} from './sdk-options.ts';
import { definedValues } from './tool-env.ts';

const APP_AUTHORING_EVENT_SCHEMA_VERSION = 1;
const SDK_AUTHORING_EXECUTOR = 'sdk-claude-code';

export interface ExecutorRequest extends Omit<SdkOptionsRequest, 'key' | 'baseUrl' | 'model'> {
  route: RequestRoute;
  /** Called when an outside agent is pointed at the loopback proxy. */
  onProxyEnabled?(event: { kind: 'anthropic_compat_proxy_enabled' }): void;
}

export class SdkClaudeCodeExecutor {
  readonly #server: Pick<ServerContext, 'config' | 'proxy'>;

  constructor(server: Pick<ServerContext, 'config' | 'proxy'>) {
    this.#server = server;
  }

  /** Adds the server's folders and the model route. `kivostrellCli` is the caller's choice. */
  buildOptions(request: ExecutorRequest): SdkOptions {
    const { config, proxy } = this.#server;
    const { route, authoringRunId: runId, targetAppId: appId } = request;
    const { kivostrellRoot, appDataRoot, hostBinariesRoot, discoveryPath } = config;
    const apiKey = chooseApiKey(route);
    const options = buildSdkOptions({
      kivostrellRoot,
      appDataRoot,
      hostBinariesRoot,
      discoveryPath,
      env: inheritedEnv(),
      ...request,
      cliId: route.cliId,
      key: apiKey,
      baseUrl: route.baseUrl,
      model: route.model,
    });
    if (config.agent === 'own') {
      // Our agent calls the provider directly, in whichever protocol the route has.
      return {
        ...options,
        env: definedValues({ ...options.env, ...buildAgentEnv(this.#server, route) }),
      };
    }
    proxy.applyAnthropicCompatProxyToSdkOptions(options, {
      ...route,
      apiKey,
      runId,
      appId,
      onEnabled: (event) => request.onProxyEnabled?.(event),
    });
    return options;
  }

  /** What the agent runs with. It starts version probes, so it is apart from `buildOptions`. */
  async describeRuntime(request: ExecutorRequest, options: SdkOptions) {
    const { agent, hostBinariesRoot } = this.#server.config;
    const { cwd, allowedTools = [], additionalDirectories = [], mcpServers = {} } = options;
    const env = request.env ?? inheritedEnv();
    const environment = await resolveAuthoringEnvironment({ agent, env, cwd, hostBinariesRoot });
    const endpoint = resolveModelEndpoint(request.route);
    const { mode, settingSources } = resolveSettingSources({ ...request, env });
    const metadata = {
      schemaVersion: APP_AUTHORING_EVENT_SCHEMA_VERSION,
      executor: SDK_AUTHORING_EXECUTOR,
      executableSource: environment.executableSource,
      executablePath: environment.executablePath,
      claudeVersion: environment.claudeVersion,
      systemPromptPreset: 'claude_code',
      settingSourceMode: mode,
      settingSources,
      toolsPreset: 'claude_code',
      allowedTools,
      cwd,
      additionalDirectories,
      mcpServers: Object.keys(mcpServers),
      sidecar: agent === 'outside' ? endpoint.sidecar : null,
    };
    return { metadata, environment, endpoint };
  }

  run(request: QueryRequest): SdkQuery {
    return runQuery(this.#server.config, request);
  }
}

/** An inherited key would reach the agent's tools, and whatever host the request names. */
function inheritedEnv(): NodeJS.ProcessEnv {
  return {
    ...withoutModelKeys(process.env),
    KIVO_AGENT_ROUTE: undefined,
    ANTHROPIC_BASE_URL: undefined,
    // The server's staging root is not the one that this variable means to other programs.
    KIVOSTRELL_STAGING_ROOT: undefined,
  };
}
