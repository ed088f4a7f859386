// Which models a participant reaches without a command-line agent, and where.
import { findModel, getCatalog, resolveEndpoint } from '@kivostrell/model-catalog';
import type { TaskParticipant } from '../../contracts/app-bridge/actions/agent-tasks.ts';
import { keyVariablesOf } from '../../contracts/engine/model-keys.ts';

interface ExternalDirectBackend {
  endpoint: string;
  apiKey: string;
  providerLabel: string;
  allowedHosts: string[];
  envNameHint?: string | undefined;
}

const findProviderForModelId = (modelId: string) =>
  getCatalog()?.providers.find((provider) => findModel(provider, modelId));

export function isAgentTaskDirectExternalModel(cli: TaskParticipant['cli'], modelId: string) {
  if (cli !== 'claude-code') return false;
  const provider = findProviderForModelId(modelId);
  if (!provider) return /^(kimi|moonshot|qwen|deepseek)-/i.test(modelId);
  const protocols = findModel(provider, modelId)?.supportedProtocols ?? [];
  return provider.id !== 'anthropic' && protocols.includes('openai-chat');
}

export function resolveExternalDirectBackend(modelId: string): ExternalDirectBackend | undefined {
  const provider = findProviderForModelId(modelId);
  if (!provider) return undefined;
  const { baseUrl, path, endpointPath } = resolveEndpoint(provider, modelId, 'openai-chat');
  const url = joinEndpoint(baseUrl, endpointPath ?? path);
  const names = keyVariablesOf(provider.id);
  return {
    endpoint: url.href,
    apiKey: names.map((name) => process.env[name]).find(Boolean) ?? '',
    providerLabel: provider.id,
    allowedHosts: [...new Set([...provider.matchers.hosts, url.hostname])],
    envNameHint: names[0],
  };
}

/** The path may repeat the end of the base URL, such as "/v1". */
function joinEndpoint(baseUrl: string, path: string): URL {
  const url = new URL(baseUrl);
  const [base = [], own = []] = [url.pathname, path].map((one) => one.split('/').filter(Boolean));
  const overlapAt = base.findIndex((_, at) => base.slice(at).every((part, i) => part === own[i]));
  url.pathname = [...(overlapAt < 0 ? base : base.slice(0, overlapAt)), ...own].join('/');
  return url;
}
