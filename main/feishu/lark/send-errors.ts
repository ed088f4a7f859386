import {
  extractLarkApiCode,
  formatLarkError,
  LARK_ERROR,
  MESSAGE_TERMINAL_CODES,
} from '@kivostrell/feishu-bridge';
import { SEND_ERROR_TABLE, type SendError, type SendErrorCode } from '@kivostrell/kivoagent/types';
import { httpStatusOf } from './client.ts';

const FEISHU_FREQUENCY_CHAT = 230020;
const FEISHU_FREQUENCY_GLOBAL = 99991400;

/** The platform sends no Retry-After header, and throttles harder after a quick retry. */
export const DEFAULT_RATE_LIMIT_BACKOFF = {
  globalMs: 60_000,
  chatMs: 10_000,
  uploadMs: 2000,
  sendMs: 2000,
};

export type RateLimitBackoff = typeof DEFAULT_RATE_LIMIT_BACKOFF;

export function mapFeishuErrorToSendError(
  error: unknown,
  options: { backoff?: RateLimitBackoff | undefined; phase?: 'send' | 'upload' } = {},
): SendError {
  const { backoff = DEFAULT_RATE_LIMIT_BACKOFF, phase = 'send' } = options;
  const code = extractLarkApiCode(error);
  const message = formatLarkError(error);
  if (code === LARK_ERROR.APP_SCOPE_MISSING || code === LARK_ERROR.USER_SCOPE_INSUFFICIENT) {
    return makeError('PERMISSION_INSUFFICIENT', message);
  }
  if (code === LARK_ERROR.TOKEN_INVALID || code === LARK_ERROR.TOKEN_EXPIRED) {
    return makeError('UNAUTHORIZED_CHANNEL', message);
  }
  if (code && MESSAGE_TERMINAL_CODES.has(code)) return makeError('TARGET_NOT_FOUND', message);
  if (code === FEISHU_FREQUENCY_CHAT) return makeError('RATE_LIMIT_CHAT', message, backoff.chatMs);
  if (code === FEISHU_FREQUENCY_GLOBAL || httpStatusOf(error) === 429) {
    return makeError('RATE_LIMIT_GLOBAL', message, backoff.globalMs);
  }
  return phase === 'upload'
    ? makeError('UPLOAD_FAILED', message, backoff.uploadMs)
    : makeError('SEND_FAILED', message, backoff.sendMs);
}

export function makeError(code: SendErrorCode, message: string, floorMs = 0): SendError {
  const { category, retriable } = SEND_ERROR_TABLE[code];
  const wait = retriable && floorMs > 0 && { retryAfterMs: floorMs };
  return { code, category, retriable, message, ...wait };
}
