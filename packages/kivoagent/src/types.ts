// Deliveries to a chat, and how their failures are classified. Hosts import this without loading the engine.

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

export interface BindingKey {
  /** Who granted the binding. It serves every push of the app to the chat, whoever sends it. */
  platformUserId: string;
  appId: string;
  channel: string;
  chatId: string;
}

/** A chat's consent to an app's messages. */
export interface ChannelBinding {
  key: BindingKey;
  scope: 'push' | 'reply';
  grantedBy: string;
  /** ISO 8601, in UTC. */
  grantedAt: string;
}

export interface SenderIdentity {
  appId: string;
  platformUserId: string;
  appName?: string | undefined;
}

export interface SendTarget {
  chatId: string;
}

export interface SendAttachment {
  blobRef: string;
  fileName?: string;
}

export interface ResolvedSendRequest {
  sender: SenderIdentity;
  target: SendTarget;
  payload: { text?: string; card?: object; attachments?: SendAttachment[] };
  /** Anything but a `reply` is a push, which needs a binding. */
  source: 'reply' | 'llm_tool';
  /** The same for every attempt at one message. */
  dedupeKey: string;
}

export type SendResult = { ok: true; messageId: string } | { ok: false; error: SendError };

/** A messenger, as the host connects it. */
export interface OutboundChannel {
  channel: string;
  /** Makes one attempt, and never rejects. */
  send(request: ResolvedSendRequest): Promise<SendResult>;
  probeReachability?(target: SendTarget): Promise<{ reachable: boolean }>;
  onRevoke(key: BindingKey): Promise<void>;
}
