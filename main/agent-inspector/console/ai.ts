import { ownValue } from '../../../contracts/records.ts';

/** Describes a model route. It never holds the key. */
export interface LlmConfig {
  provider?: string | undefined;
  model?: string | undefined;
  baseUrl?: string | undefined;
  hasApiKey?: boolean;
  active?: boolean;
}

const PROVIDER_LABELS = {
  anthropic: 'Claude',
  openai: 'GPT',
  google: 'Gemini',
  deepseek: 'DeepSeek',
  kimi: 'Kimi',
  qwen: '通义千问',
  zhipu: '智谱 GLM',
  minimax: 'MiniMax',
  baichuan: '百川',
  ollama: '本地模型',
  custom: '自定义模型',
};

export function buildAiSummary(active: LlmConfig | undefined, stored: LlmConfig | undefined) {
  const { provider, model, baseUrl, hasApiKey = false } = active ?? stored ?? {};
  return {
    current: {
      providerId: provider || null,
      providerLabel: provider ? (ownValue(PROVIDER_LABELS, provider) ?? provider) : null,
      modelId: model || null,
      modelLabel: model || null,
      baseUrlHost: baseUrl ? (URL.parse(baseUrl)?.host ?? 'custom endpoint') : null,
      hasApiKey,
      configured: Boolean(provider && model && hasApiKey),
      active: active?.active ?? false,
    },
  };
}
