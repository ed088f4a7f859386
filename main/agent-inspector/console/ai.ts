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

const PROVIDER_LABELS: Record<string, string | Record<Locale, string>> = {
  anthropic: 'Claude',
  openai: 'GPT',
  google: 'Gemini',
  deepseek: 'DeepSeek',
  kimi: 'Kimi',
  qwen: { en: 'Qwen', zh: '通义千问' },
  zhipu: { en: 'Zhipu GLM', zh: '智谱 GLM' },
  minimax: 'MiniMax',
  baichuan: { en: 'Baichuan', zh: '百川' },
  ollama: { en: 'Local model', zh: '本地模型' },
  custom: { en: 'Custom model', zh: '自定义模型' },
};

export function buildAiSummary(
  active: LlmConfig | undefined,
  stored: LlmConfig | undefined,
  locale: Locale,
) {
  const { provider, model, baseUrl, hasApiKey = false } = active ?? stored ?? {};
  const label = ownValue(PROVIDER_LABELS, provider ?? '') ?? provider;
  return {
    current: {
      providerId: provider || null,
      providerLabel: (typeof label === 'object' ? label[locale] : label) || null,
      modelId: model || null,
      modelLabel: model || null,
      baseUrlHost: baseUrl ? (URL.parse(baseUrl)?.host ?? 'custom endpoint') : null,
      hasApiKey,
      configured: Boolean(provider && model && hasApiKey),
      active: active?.active ?? false,
    },
  };
}
