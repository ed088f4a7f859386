import type { EngineConfig, ModelRoute } from './interface.ts';
import { getContextLength } from './model/catalog.ts';

/** A larger context makes requests slow and expensive, even if the model supports it. */
const defaultContextTokens = 200_000;

const workingContext = ({ model, baseUrl }: ModelRoute) =>
  Math.min(getContextLength(model, baseUrl), defaultContextTokens);

export function firstConfig(options: ModelRoute & { maxContextTokens?: number }): EngineConfig {
  const { provider, model, apiKey, baseUrl, protocol, endpointPath, maxContextTokens } = options;
  return {
    provider,
    model,
    apiKey,
    ...(baseUrl && { baseUrl }),
    ...(protocol && { protocol }),
    ...(endpointPath && { endpointPath }),
    maxContextTokens: maxContextTokens ?? workingContext(options),
  };
}

/**
 * A patch that names a provider replaces the whole route. The API key is never carried over to
 * another provider or base URL.
 */
export function patchConfig(current: EngineConfig, patch: Partial<EngineConfig>): EngineConfig {
  const next: ModelRoute =
    patch.provider === undefined
      ? { ...current, ...patch }
      : { model: current.model, apiKey: '', ...patch, provider: patch.provider };
  const isSamePlace =
    next.provider === current.provider && (next.baseUrl ?? '') === (current.baseUrl ?? '');
  const isSameModel = isSamePlace && next.model === current.model;
  return firstConfig({
    ...next,
    apiKey: patch.apiKey ?? (isSamePlace ? current.apiKey : ''),
    maxContextTokens:
      patch.maxContextTokens ?? (isSameModel ? current.maxContextTokens : workingContext(next)),
  });
}
