// Maps engine errors to user-facing explanations: by error code if it is known, otherwise by the
// error's text.
import type { PlainTextKey } from '../../../texts/catalog.ts';

interface FriendlyError {
  title: PlainTextKey;
  hint: PlainTextKey;
}

/** Order matters: the first key that the error's text contains wins. */
const KNOWN_ERRORS = {
  ENOSPC: { title: 'errorCard.diskFull', hint: 'errorCard.diskFullHint' },
  'API key is invalid': { title: 'errorCard.invalidKey', hint: 'errorCard.invalidKeyHint' },
  'Rate limit exceeded': { title: 'errorCard.rateLimit', hint: 'errorCard.rateLimitHint' },
  context_length_exceeded: {
    title: 'errorCard.contextLength',
    hint: 'errorCard.contextLengthHint',
  },
  upstream_api_unstable: {
    title: 'errorCard.upstreamUnstable',
    hint: 'errorCard.upstreamUnstableHint',
  },
  safety_valve_exceeded: { title: 'errorCard.safetyValve', hint: 'errorCard.safetyValveHint' },
  'Network error': { title: 'errorCard.network', hint: 'errorCard.networkHint' },
  invalid_temperature: { title: 'errorCard.temperature', hint: 'errorCard.temperatureHint' },
  invalid_request: { title: 'errorCard.invalidRequest', hint: 'errorCard.invalidRequestHint' },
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
    ? { title: 'errorCard.recoverable', hint: 'errorCard.recoverableHint' }
    : { title: 'errorCard.fatal', hint: 'errorCard.fatalHint' };

function matches(pattern: RegExp) {
  return (text: string) => pattern.test(text);
}
