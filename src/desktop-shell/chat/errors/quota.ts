import { parsePayload } from '../cards.ts';

export interface QuotaExceededCardData {
  resetAfterSec?: number | undefined;
  /** Seconds or milliseconds since the epoch. */
  resetAt?: number | undefined;
  limit?: number | undefined;
  message: string;
}

/** Undefined unless the error payload reports an exhausted quota. */
export function parseQuotaExceeded(payload: string): QuotaExceededCardData | undefined {
  const { error, code } = parsePayload<Record<string, unknown>>(payload) ?? { error: payload };
  const message = typeof error === 'string' ? error : JSON.stringify(error ?? undefined) || '';
  if (!`${code} ${message}`.includes('QUOTA_EXCEEDED')) return undefined;
  // The relay's JSON body is embedded in the message, possibly with escaped quotes.
  const numberOf = (key: string) => {
    const digits = new RegExp(`\\b${key}\\\\?"?\\s*[:=]\\s*(\\d+)`).exec(message)?.[1];
    return digits ? Number(digits) : undefined;
  };
  return {
    resetAfterSec: numberOf('resetAfterSec'),
    resetAt: numberOf('resetAt'),
    limit: numberOf('limit'),
    message,
  };
}

/** In milliseconds since the epoch. */
export function quotaResetTime(quota: QuotaExceededCardData, reportedAt: number) {
  const { resetAt, resetAfterSec } = quota;
  if (resetAt) return resetAt < 1e11 ? resetAt * 1_000 : resetAt;
  return resetAfterSec === undefined ? undefined : reportedAt + resetAfterSec * 1_000;
}
