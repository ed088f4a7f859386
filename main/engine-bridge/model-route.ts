// The engine's model route: comparison, environment defaults, and validation of model-only changes.
import { withoutEndSlashes } from '../../contracts/end-slashes.ts';
import { keyVariablesOf } from '../../contracts/engine/model-keys.ts';
import type { PublicEnvModelConfig, StartConfig } from '../../contracts/ipc/engine.ts';

/** Trailing slashes and absent values make no difference; everything else does. */
export function configMatches(one: StartConfig, other: StartConfig): boolean {
  return one.apiKey === other.apiKey && isSameRoute(one, other);
}

function isSameRoute(one: Omit<StartConfig, 'apiKey'>, other: Omit<StartConfig, 'apiKey'>) {
  return (
    one.provider === other.provider &&
    one.model === other.model &&
    withoutEndSlashes(one.baseUrl) === withoutEndSlashes(other.baseUrl) &&
    withoutEndSlashes(one.endpointPath) === withoutEndSlashes(other.endpointPath) &&
    (one.protocol ?? '') === (other.protocol ?? '')
  );
}

/** The route that the environment names, if it names both a model and a provider. */
export function resolveEnvModelConfig(): StartConfig | undefined {
  const model = readVariable('KIVOSTRELL_MODEL_ID', 'ANTHROPIC_MODEL');
  const provider =
    readVariable('KIVOSTRELL_MODEL_PROVIDER') ??
    (readVariable('DEEPSEEK_API_KEY') ? 'deepseek' : undefined);
  if (!model || !provider) return undefined;

  const config: StartConfig = {
    provider,
    model,
    apiKey:
      readVariable('KIVOSTRELL_MODEL_API_KEY', ...keyVariablesOf(provider), 'ANTHROPIC_API_KEY') ??
      '',
  };
  const baseUrl = readVariable('KIVOSTRELL_MODEL_BASE_URL');
  const protocol = readVariable('KIVOSTRELL_MODEL_PROTOCOL');
  const endpointPath = readVariable('KIVOSTRELL_MODEL_ENDPOINT_PATH');
  if (baseUrl) config.baseUrl = baseUrl;
  if (protocol) config.protocol = protocol;
  if (endpointPath) config.endpointPath = endpointPath;
  return config;
}

export function publicEnvModelConfig(): PublicEnvModelConfig | undefined {
  const config = resolveEnvModelConfig();
  if (!config) return undefined;
  const { apiKey, ...route } = config;
  return { ...route, hasApiKey: apiKey !== '' };
}

/** Adds the environment's API key to a config with the same route; pages never see that key. */
export function withEnvironmentKey(config: StartConfig): StartConfig {
  if (config.apiKey) return config;
  const environment = resolveEnvModelConfig();
  return environment && isSameRoute(config, environment)
    ? { ...config, apiKey: environment.apiKey }
    : config;
}

function readVariable(...names: string[]): string | undefined {
  for (const name of names) {
    const value = process.env[name]?.trim();
    if (value) return value;
  }
  return undefined;
}

const routeFields = ['provider', 'baseUrl', 'protocol', 'endpointPath', 'apiKey'] as const;

/** Checks that a patch which changes only the model is compatible with the current route. */
export function validateKivoAgentConfigPatch(
  current: Partial<StartConfig> | undefined,
  patch: Partial<StartConfig>,
): string | undefined {
  if (!current || typeof patch.model !== 'string') return undefined;
  if (routeFields.some((field) => patch[field] != null)) return undefined;
  const model = patch.model.trim();
  if (!isDeepSeekRoute(current) || /^deepseek(?:$|[-.:_])/i.test(model)) return undefined;
  return `Cannot switch to "${model}" on the current DeepSeek endpoint. Reconfigure provider/baseUrl in Settings first.`;
}

function isDeepSeekRoute({ provider, baseUrl = '' }: Partial<StartConfig>): boolean {
  return provider === 'deepseek' || /(?:^|\.)deepseek\.com\b/i.test(baseUrl);
}
