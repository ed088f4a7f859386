// The stored choice of the CLI that creates apps, and its model.
import { readPreference, writePreference } from './preferences.ts';

export interface CreateCliConfigMeta {
  cliId: string;
  modelId: string;
  mode: 'official' | 'connection';
  baseUrl?: string;
}

export const DEFAULT_CREATE_CLI_CONFIG: CreateCliConfigMeta = {
  cliId: 'anthropic:claude-code',
  modelId: 'claude-sonnet-4-6',
  mode: 'official',
};

const STORAGE_KEY = 'kivo-create-cli-config-v1';
const formerRunnerIds = new Map([
  ['claude-code', DEFAULT_CREATE_CLI_CONFIG.cliId],
  ['codex-cli', DEFAULT_CREATE_CLI_CONFIG.cliId],
  ['openai:codex', DEFAULT_CREATE_CLI_CONFIG.cliId],
  ['gemini-cli', 'google:gemini-cli'],
]);

export function loadCreateCliConfigMeta(): CreateCliConfigMeta {
  const stored = readStored();
  if (!stored) return DEFAULT_CREATE_CLI_CONFIG;
  const config = complete(stored);
  if (config.cliId !== stored.cliId) writePreference(STORAGE_KEY, JSON.stringify(config));
  return config;
}

export function updateCreateCliConfigMeta(change: Partial<CreateCliConfigMeta>): void {
  const stored = readStored() ?? {};
  const config = complete({
    cliId: change.cliId || stored.cliId,
    modelId: change.modelId || stored.modelId,
    mode: isMode(change.mode) ? change.mode : stored.mode,
    baseUrl: change.baseUrl ?? stored.baseUrl,
  });
  writePreference(STORAGE_KEY, JSON.stringify(config));
}

function complete({ cliId, modelId, mode, baseUrl }: Partial<CreateCliConfigMeta>) {
  const isFormerModel = modelId?.toLowerCase() === 'gpt-5-codex';
  return {
    cliId: formerRunnerIds.get(cliId ?? '') ?? (cliId || DEFAULT_CREATE_CLI_CONFIG.cliId),
    modelId: modelId && !isFormerModel ? modelId : DEFAULT_CREATE_CLI_CONFIG.modelId,
    mode: isMode(mode) ? mode : DEFAULT_CREATE_CLI_CONFIG.mode,
    ...(baseUrl && { baseUrl }),
  };
}

function readStored(): Partial<CreateCliConfigMeta> | undefined {
  try {
    const stored: unknown = JSON.parse(readPreference(STORAGE_KEY) ?? 'null');
    return stored && typeof stored === 'object' ? stored : undefined;
  } catch {
    return undefined;
  }
}

const isMode = (mode: unknown) => mode === 'official' || mode === 'connection';
