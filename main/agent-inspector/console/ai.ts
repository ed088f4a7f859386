import { findProviderById } from '@kivostrell/model-catalog/lookups';
import { shippedProviders } from '@kivostrell/model-catalog/shipped';
import { getCatalog } from '@kivostrell/model-catalog/store';
import { ownValue } from '../../../contracts/records.ts';
import type { Locale } from '../../../contracts/texts/translator.ts';

/** Describes a model route. It never holds the key. */
export interface LlmConfig {
  provider?: string | undefined;
  model?: string | undefined;
  baseUrl?: string | undefined;
  hasApiKey?: boolean;
  active?: boolean;
}

/** Of routes that lead to no provider of the catalog. */
const otherLabels: Record<string, Record<Locale, string>> = {
  ollama: { en: 'Local model', zh: '本地模型' },
  custom: { en: 'Custom model', zh: '自定义模型' },
};

function labelOf(providerId: string, locale: Locale): string {
  const providers = [...(getCatalog()?.providers ?? []), ...shippedProviders];
  const label = findProviderById(providers, providerId)?.label ?? ownValue(otherLabels, providerId);
  return label?.[locale] || label?.en || providerId;
}

export function buildAiSummary(
  active: LlmConfig | undefined,
  stored: LlmConfig | undefined,
  locale: Locale,
) {
  const { provider, model, baseUrl, hasApiKey = false } = active ?? stored ?? {};
  return {
    current: {
      providerId: provider || null,
      providerLabel: provider ? labelOf(provider, locale) : null,
      modelId: model || null,
      modelLabel: model || null,
      baseUrlHost: baseUrl ? (URL.parse(baseUrl)?.host ?? 'custom endpoint') : null,
      hasApiKey,
      configured: Boolean(provider && model && hasApiKey),
      active: active?.active ?? false,
    },
  };
}
