import { maskKeyInText } from '@kivostrell/node-kit/mask-key';
import { messageOf } from '@kivostrell/node-kit/message-of';
import { readRefusal } from '@kivostrell/protocol-proxy/refusal';
import { readErrorMessage } from '@kivostrell/protocol-proxy/request';
import type { EngineErrorCode, ErrorEvent } from '../events.ts';

/** A failed model call. The message is shown to the user. */
export class ModelError extends Error {
  readonly code: EngineErrorCode;
  /** The same request may succeed a little later. */
  readonly isTransient: boolean;
  readonly retryAfterMs: number | undefined;

  constructor(
    code: EngineErrorCode,
    message: string,
    {
      isTransient = false,
      retryAfterMs,
    }: { isTransient?: boolean; retryAfterMs?: number | undefined } = {},
  ) {
    super(message);
    this.name = 'ModelError';
    this.code = code;
    this.isTransient = isTransient;
    this.retryAfterMs = retryAfterMs;
  }
}

/** What helps after an error. */
const remedies: Record<EngineErrorCode, 'wait' | 'retry' | 'change' | 'unknown'> = {
  // The same request may succeed a little later.
  rate_limit_error: 'wait',
  service_unavailable: 'wait',
  api_connection_error: 'wait',
  // A new attempt of the user may succeed.
  upstream_timeout: 'retry',
  run_in_progress: 'retry',
  // The same request is refused again until the user has changed the key, the model or the message.
  authentication_error: 'change',
  permission_error: 'change',
  insufficient_credit: 'change',
  QUOTA_EXCEEDED: 'change',
  model_not_found: 'change',
  tools_unsupported: 'change',
  output_limit_exceeded: 'change',
  context_length_exceeded: 'change',
  content_refused: 'change',
  answer_withheld: 'change',
  invalid_request_error: 'change',
  upstream_error: 'unknown',
  engine_error: 'unknown',
};

const isTransient = (code: EngineErrorCode) => remedies[code] === 'wait';

export const isLasting = (error: ModelError | undefined): boolean =>
  error !== undefined && remedies[error.code] === 'change';

const maxMessageLength = 2_000;

/** Providers may echo the API key. Every model error passes through here before it is reported. */
export function maskKey(error: ModelError, apiKey: string): ModelError {
  const message = maskKeyInText(error.message, apiKey);
  // Truncate after masking, or the start of the key could remain.
  return new ModelError(error.code, message.slice(0, maxMessageLength), error);
}

/** Classifies an HTTP error response. */
export function toHttpError(status: number, headers: Headers, body: string): ModelError {
  const isPage = body.trimStart().startsWith('<');
  const message =
    (!isPage && readErrorMessage(body)) ||
    `The provider refused the request with status ${status}.`;
  // The official channel's quota is used up. Keep the whole body, which holds the figures.
  if (body.includes('QUOTA_EXCEEDED')) return new ModelError('QUOTA_EXCEEDED', body);
  const codes = body.match(/"(?:code|type)":\s*"[\w.-]+"/g)?.join() ?? '';
  const code = readRefusal(`${codes} ${message}`, status) ?? 'upstream_error';
  const retryAfterMs = readRetryAfter(headers);
  return new ModelError(code, message, { isTransient: isTransient(code), retryAfterMs });
}

/**
 * The retry delay that the provider requests, in milliseconds. A delay of zero counts as none: without
 * a pause all retries would be over before the provider has recovered.
 */
function readRetryAfter(headers: Headers): number | undefined {
  const exact = Number(headers.get('retry-after-ms'));
  if (exact > 0) return exact;
  const value = headers.get('retry-after');
  if (!value) return undefined;
  // A date is by the provider's clock, and this computer's may be wrong.
  const now = Date.parse(headers.get('date') ?? '') || Date.now();
  const ms = /^\d+(\.\d+)?$/.test(value) ? Number(value) * 1000 : Date.parse(value) - now;
  return ms > 0 && Number.isFinite(ms) ? ms : undefined;
}

/** Converts anything thrown by a model call to a `ModelError`. */
export function toModelError(error: unknown): ModelError {
  const chain: Error[] = [];
  for (let cause = error; cause instanceof Error && chain.length < 9; cause = cause.cause) {
    // The client library wraps the errors that our transport throws.
    if (cause instanceof ModelError) return cause;
    chain.push(cause);
  }
  if (chain.some((one) => /^(fetch failed|terminated|cannot connect)/i.test(one.message))) {
    const message = `The connection to the model broke: ${chain.at(-1)?.message}`;
    return new ModelError('api_connection_error', message, { isTransient: true });
  }
  // The client library cannot read each provider's errors, but it quotes them.
  const { value } = (chain[0] ?? {}) as { value?: unknown };
  return new ModelError('upstream_error', describe(value ?? chain[0] ?? error));
}

/** Converts anything thrown by a run outside the model call. */
export const toRunError = (error: unknown): ModelError =>
  error instanceof ModelError ? error : new ModelError('engine_error', messageOf(error));

/** Converts an error reported in place of an answer. Unrecognized errors count as transient. */
export const toStreamError = (error: unknown) => {
  const known = toModelError(error);
  if (known.code !== 'upstream_error') return known;
  const code = readRefusal(known.message) ?? 'service_unavailable';
  return new ModelError(code, known.message, { isTransient: isTransient(code) });
};

function describe(error: unknown): string {
  if (error instanceof Error && error.message) return error.message;
  const json = JSON.stringify(error);
  return readErrorMessage(json) || json;
}

export function errorEvent({ code, message, retryAfterMs }: ModelError): ErrorEvent {
  return {
    type: 'error',
    error: message,
    code,
    recoverable: remedies[code] === 'wait' || remedies[code] === 'retry',
    ...(retryAfterMs !== undefined && { resetAfterSec: Math.ceil(retryAfterMs / 1000) }),
  };
}
