// How a failed delivery to a chat is classified. Hosts import this without loading the engine.

export const SEND_ERROR_TABLE = {
  PERMISSION_INSUFFICIENT: { category: 'authentication_error', retriable: false },
  UNAUTHORIZED_CHANNEL: { category: 'authentication_error', retriable: false },
  TARGET_NOT_FOUND: { category: 'invalid_request_error', retriable: false },
  INVALID_REQUEST: { category: 'invalid_request_error', retriable: false },
  RATE_LIMIT_CHAT: { category: 'rate_limit_error', retriable: true },
  RATE_LIMIT_GLOBAL: { category: 'rate_limit_error', retriable: true },
  UPLOAD_FAILED: { category: 'server_error', retriable: true },
  SEND_FAILED: { category: 'server_error', retriable: true },
} as const;

export type SendErrorCode = keyof typeof SEND_ERROR_TABLE;
export type ErrorCode = (typeof SEND_ERROR_TABLE)[SendErrorCode]['category'];

export interface SendError {
  code: SendErrorCode;
  category: ErrorCode;
  retriable: boolean;
  message: string;
  /** The shortest wait before the next attempt. */
  retryAfterMs?: number;
}
