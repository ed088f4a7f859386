// The options of an agent query. The built-in agent ignores those that it has no use for.
import type { AgentOptions } from '@kivostrell/coding-agent/options';
import { maskKeyInText } from '@kivostrell/node-kit/mask-key';
import { AGENT_TOOLS } from '../../contracts/authoring/capabilities.ts';
import { DEFAULT_CLI_ID } from '../../contracts/authoring/run-request.ts';
import { ownValue } from '../../contracts/records.ts';
import { DEFAULT_AGENT_MODEL } from '../children/agent-env.ts';
import { resolveClaudeCodeExecutable } from './executables.ts';
import { buildAnthropicAuthEnv } from './model-endpoint.ts';
import { buildSdkToolEnv, type ToolEnvRequest } from './tool-env.ts';

export const TODO_UPDATE_TOOL = 'mcp__kivostrell__authoring_todo_update';

export const PRODUCT_MCP_TOOLS: readonly string[] = [
  'mcp__kivostrell__fetch_url',
  'mcp__kivostrell__web_extract',
  'mcp__kivostrell__web_search',
  'mcp__kivostrell__sandbox_snapshot',
  'mcp__kivostrell__runtime_snapshot',
  'mcp__kivostrell__sandbox_interact',
  TODO_UPDATE_TOOL,
];

const DEFAULT_SDK_MAX_TURNS = {
  plan: 5,
  create_execution: 100,
  edit_execution: 70,
  repair: 20,
  default: 80,
};

type TurnProfile = keyof typeof DEFAULT_SDK_MAX_TURNS;

const DEFAULT_SETTING_SOURCE_MODE = 'cli-parity';

/** Without a list, an outside agent reads its settings as its own command line would. */
const SETTING_SOURCE_PRESETS: Readonly<Record<string, readonly string[] | null>> = {
  'cli-parity': null,
  'product-controlled': ['project'],
  'hardened-debug': ['project', 'local'],
};

export interface SdkOptionsRequest extends ToolEnvRequest {
  cliId?: string | undefined;
  key?: string | undefined;
  baseUrl?: string | undefined;
  model?: string | undefined;
  permissionMode?: string | undefined;
  cwd?: string | undefined;
  additionalDirectories?: string[] | undefined;
  resumeSessionId?: string | undefined;
  abortController?: AbortController | undefined;
  settingSourceMode?: string | undefined;
  allowedToolsOverride?: string[] | undefined;
  disallowedToolsOverride?: string[] | undefined;
  toolsOverride?: string[] | undefined;
  maxTurns?: number | undefined;
  maxTurnsProfile?: TurnProfile | undefined;
}

export interface SdkOptions extends AgentOptions {
  cliId: string;
  env: NodeJS.ProcessEnv;
  allowDangerouslySkipPermissions?: true;
  pathToClaudeCodeExecutable?: string | undefined;
  settingSources?: string[] | undefined;
}

/** Throws only if the script runner is unusable. */
export function buildSdkOptions(request: SdkOptionsRequest): SdkOptions {
  const { env = process.env, key, baseUrl, permissionMode, cwd, kivostrellCli } = request;
  const { abortController, resumeSessionId, disallowedToolsOverride } = request;
  const toolEnv = buildSdkToolEnv({ ...request, authoringCwd: request.authoringCwd ?? cwd });
  const executable = resolveClaudeCodeExecutable(env);
  const { settingSources } = resolveSettingSources(request);
  console.error(`[claude-cli-tools] builtIn=${AGENT_TOOLS} localMcp=${PRODUCT_MCP_TOOLS}`);
  return {
    cliId: request.cliId ?? DEFAULT_CLI_ID,
    env: {
      ...toolEnv,
      ...buildAnthropicAuthEnv(request),
      ...(baseUrl && { ANTHROPIC_BASE_URL: baseUrl }),
      ANTHROPIC_LOG: env.ANTHROPIC_LOG ?? 'debug',
      DEBUG: env.DEBUG ?? 'anthropic*',
    },
    // The agent's debug log shows request headers.
    stderr: (chunk) =>
      console.error(`[claude-cli-stderr] ${maskKeyInText(String(chunk).trimEnd(), key ?? '')}`),
    model: request.model || DEFAULT_AGENT_MODEL,
    permissionMode,
    ...(permissionMode === 'bypassPermissions' && { allowDangerouslySkipPermissions: true }),
    allowedTools: request.allowedToolsOverride ?? [...AGENT_TOOLS, ...PRODUCT_MCP_TOOLS],
    ...(disallowedToolsOverride && { disallowedTools: disallowedToolsOverride }),
    tools: request.toolsOverride ?? { type: 'preset', preset: 'claude_code' },
    ...(kivostrellCli && { mcpServers: { kivostrell: productMcpServer(kivostrellCli, toolEnv) } }),
    includePartialMessages: true,
    ...(resumeSessionId && { resume: resumeSessionId }),
    maxTurns: getSdkMaxTurns(env, request.maxTurnsProfile, request.maxTurns),
    ...(abortController && { abortController }),
    ...(cwd && { cwd }),
    additionalDirectories: request.additionalDirectories,
    ...(executable && { pathToClaudeCodeExecutable: executable }),
    ...(settingSources && { settingSources: [...settingSources] }),
  };
}

function productMcpServer(kivostrellCli: string, toolEnv: Record<string, string>) {
  return {
    type: 'stdio' as const,
    command: toolEnv.KIVOSTRELL_NODE ?? process.execPath,
    args: [kivostrellCli, 'mcp'],
    env: { ...toolEnv, KIVOSTRELL_AUTHORING_MCP: '1' },
  };
}

/** A mode without a preset keeps its name and behaves like the default. */
export function resolveSettingSources({ settingSourceMode, env = process.env }: SdkOptionsRequest) {
  const mode =
    settingSourceMode?.trim() || env.SDK_SETTING_SOURCE_MODE?.trim() || DEFAULT_SETTING_SOURCE_MODE;
  return { mode, settingSources: ownValue(SETTING_SOURCE_PRESETS, mode) ?? null };
}

/** `SDK_MAX_TURNS` wins over the variable of a profile. */
export function getSdkMaxTurns(
  env: NodeJS.ProcessEnv,
  profile: TurnProfile = 'default',
  explicit?: number,
): number {
  const ofProfile = env[`KIVOSTRELL_SDK_MAX_TURNS_${profile.toUpperCase()}`];
  const limit = [explicit, env.SDK_MAX_TURNS, ofProfile]
    .map((value) => Math.floor(Number(value)))
    .find((turns) => Number.isFinite(turns) && turns > 0);
  return limit ?? DEFAULT_SDK_MAX_TURNS[profile];
}
