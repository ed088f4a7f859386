// What an engine error means to the person who reads it. The engine's own code decides first; the
// error's text is only searched when there is none.

export interface FriendlyError {
  zh: string;
  en: string;
  hint_zh: string;
  hint_en: string;
}

/** The order counts: the first key that an error's text contains explains it. */
const KNOWN_ERRORS = {
  'API key is invalid': {
    zh: '模型需要有效的 API Key',
    en: 'The model needs a valid API key',
    hint_zh: '请在设置中连接模型或检查 API Key，然后再试一次。',
    hint_en: 'Connect a model or check its key in the settings, then try again.',
  },
  'Rate limit exceeded': {
    zh: '请求太频繁了',
    en: 'Too many requests',
    hint_zh: '模型服务暂时限制了请求，请稍等一会儿再试。',
    hint_en: 'The model provider limits requests for now. Wait a moment and try again.',
  },
  context_length_exceeded: {
    zh: '对话太长了',
    en: 'This talk has become too long',
    hint_zh: '已超出模型能处理的长度。输入 /new 开始新会话即可继续。',
    hint_en: 'It no longer fits into the model. Start a new one with /new to go on.',
  },
  upstream_api_unstable: {
    zh: '模型服务不稳定',
    en: 'The model service is unstable',
    hint_zh: '第三方模型服务或网关暂时没有正常响应，请稍后重试，或在设置中换一个模型。',
    hint_en:
      'The provider or gateway does not answer properly. Try again later or choose another model.',
  },
  safety_valve_exceeded: {
    zh: '任务过长，已自动停止',
    en: 'The task grew too long and was stopped',
    hint_zh: '请把任务拆小一些，分几次完成。',
    hint_en: 'Split it into smaller steps and ask for them one by one.',
  },
  'Network error': {
    zh: '网络连接有问题',
    en: 'The network does not answer',
    hint_zh: '请检查网络或代理设置，然后重试。',
    hint_en: 'Check your connection and proxy settings, then try again.',
  },
  invalid_temperature: {
    zh: '模型不接受当前的温度设置',
    en: 'The model refuses the temperature setting',
    hint_zh: '请在设置中恢复默认温度，或换一个模型。',
    hint_en: 'Set the temperature back to its default, or choose another model.',
  },
  invalid_request: {
    zh: '模型拒绝了这次请求',
    en: 'The model refused this request',
    hint_zh: '请换个说法或换一个模型再试。',
    hint_en: 'Rephrase your request, or choose another model.',
  },
} satisfies Record<string, FriendlyError>;

type KnownKey = keyof typeof KNOWN_ERRORS;

const CODE_TO_KEY: Record<string, KnownKey> = {
  authentication_error: 'API key is invalid',
  rate_limit_error: 'Rate limit exceeded',
  context_length_exceeded: 'context_length_exceeded',
  api_connection_error: 'upstream_api_unstable',
  provider_connection_error: 'upstream_api_unstable',
  upstream_error: 'upstream_api_unstable',
  service_unavailable: 'upstream_api_unstable',
  safety_valve_exceeded: 'safety_valve_exceeded',
};

const unstableCode =
  /api_connection|provider_connection|upstream|service_unavailable|bad_gateway|gateway_timeout/i;
const unstableText =
  /third.?party|upstream|provider|model gateway|base url|openai|anthropic|deepseek|dashscope|kimi|siliconflow|bytecat|socket hang up|econnreset|etimedout|enotfound|fetch failed|network error|502|503|504/i;

export const isUpstreamApiInstability = (text: string, code = '') =>
  unstableCode.test(code) || unstableText.test(text);

const patterns: [applies: (text: string, code?: string) => boolean, KnownKey][] = [
  [matches(/rate.?limit|too many|429/i), 'Rate limit exceeded'],
  [matches(/api.?key|auth|unauthorized|401/i), 'API key is invalid'],
  [isUpstreamApiInstability, 'upstream_api_unstable'],
  [matches(/network|timeout|econnrefused|fetch/i), 'Network error'],
  [matches(/context.?length|token.?limit/i), 'context_length_exceeded'],
  [
    matches(
      /invalid\s+temperature|unsupported[\s\S]*temperature|temperature[\s\S]*only[\s\S]*(?:allowed|supported)|only[\s\S]*(?:allowed|supported)[\s\S]*temperature/i,
    ),
    'invalid_temperature',
  ],
  [matches(/invalid_request_error|\b400\b|bad\s*request/i), 'invalid_request'],
];

export function matchKnownError(text: string, code?: string): FriendlyError | undefined {
  const key = keyOf(text, code);
  return key && KNOWN_ERRORS[key];
}

function keyOf(text: string, code?: string): KnownKey | undefined {
  if (code && Object.hasOwn(CODE_TO_KEY, code)) return CODE_TO_KEY[code];
  const keys = Object.keys(KNOWN_ERRORS) as KnownKey[];
  const lower = text.toLowerCase();
  return (
    keys.find((key) => key === text) ??
    keys.find((key) => lower.includes(key.toLowerCase())) ??
    patterns.find(([applies]) => applies(text, code))?.[1]
  );
}

export const genericFriendly = (isRecoverable: boolean): FriendlyError =>
  isRecoverable
    ? {
        zh: '遇到了一点问题',
        en: 'Something went wrong',
        hint_zh: '可以稍后重试，或者换个方式描述',
        hint_en: 'You can try again or rephrase your request.',
      }
    : {
        zh: '操作失败',
        en: 'Operation Failed',
        hint_zh: '请重新开始对话再试试',
        hint_en: 'Please start a new conversation and try again.',
      };

function matches(pattern: RegExp) {
  return (text: string) => pattern.test(text);
}
