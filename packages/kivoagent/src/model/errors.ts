import type { EngineErrorCode, ErrorEvent } from '../events.ts';
import { messageOf } from '../message-of.ts';

/** Why a model gave no answer, in the words that the user gets to read. */
export class ModelError extends Error {
  readonly code: EngineErrorCode;
  /** The same request may succeed a little later. */
  readonly isTransient: boolean;
  readonly retryAfterMs: number | undefined;

  constructor(
    code: EngineErrorCode,
    message: string,
    { isTransient = false, retryAfterMs }: { isTransient?: boolean; retryAfterMs?: number } = {},
  ) {
    super(message);
    this.name = 'ModelError';
    this.code = code;
    this.isTransient = isTransient;
    this.retryAfterMs = retryAfterMs;
  }
}

/** Makes an error of a refused request. */
export function refusalFrom(status: number, headers: Headers, body: string): ModelError {
  const message = readMessage(body) || `The provider refused the request with status ${status}.`;
  // The official channel's counter is spent; its numbers stand in the body.
  if (body.includes('QUOTA_EXCEEDED')) return new ModelError('QUOTA_EXCEEDED', body.slice(0, 2000));
  if (status === 401 || status === 403) return new ModelError('authentication_error', message);
  if (/context.?length|context.?window|prompt is too long|too many tokens/i.test(message)) {
    return new ModelError('context_length_exceeded', message);
  }
  if (status === 429) {
    const isSpent = /insufficient.?(quota|balance)|billing/i.test(body);
    const retryAfterMs = readWait(headers);
    return new ModelError('rate_limit_error', message, {
      isTransient: !isSpent,
      ...(retryAfterMs !== undefined && { retryAfterMs }),
    });
  }
  if (status === 408 || status >= 500) {
    const retryAfterMs = readWait(headers);
    return new ModelError('service_unavailable', message, {
      isTransient: true,
      ...(retryAfterMs !== undefined && { retryAfterMs }),
    });
  }
  return new ModelError('invalid_request_error', message);
}

/** How long the provider asks us to wait. */
export function readWait(headers: Headers): number | undefined {
  const exact = Number(headers.get('retry-after-ms') ?? Number.NaN);
  if (exact >= 0) return exact;
  const value = headers.get('retry-after');
  if (!value) return undefined;
  const ms = /^\d+(\.\d+)?$/.test(value) ? Number(value) * 1000 : Date.parse(value) - Date.now();
  return Number.isFinite(ms) ? Math.max(0, ms) : undefined;
}

function readMessage(body: string): string {
  try {
    const value = JSON.parse(body);
    const found = value?.error?.message ?? value?.message ?? value?.error ?? value?.detail;
    return typeof found === 'string' ? found : '';
  } catch {
    return body.trim().slice(0, 500);
  }
}

/** Whatever broke a model call, as an error that can be shown. */
export function toModelError(error: unknown): ModelError {
  const chain: Error[] = [];
  for (let cause = error; cause instanceof Error && chain.length < 9; cause = cause.cause) {
    // The library wraps what our own transport throws.
    if (cause instanceof ModelError) return cause;
    chain.push(cause);
  }
  if (chain.some((one) => /^(fetch failed|terminated|cannot connect)/i.test(one.message))) {
    const message = `The connection to the model broke: ${chain.at(-1)?.message}`;
    return new ModelError('api_connection_error', message, { isTransient: true });
  }
  return new ModelError('upstream_error', chain[0]?.message || describe(error));
}

/** Whatever broke a run outside of the model call. */
export const toRunError = (error: unknown): ModelError =>
  error instanceof ModelError ? error : new ModelError('engine_error', messageOf(error));

/** An error that the provider reports inside a stream that had begun well: its own trouble. */
export const brokenOff = (error: unknown) => {
  const known = toModelError(error);
  return known.code === 'upstream_error'
    ? new ModelError('service_unavailable', known.message, { isTransient: true })
    : known;
};

function describe(error: unknown): string {
  const inner = (error as { message?: unknown; error?: { message?: unknown } } | null) ?? {};
  const message = inner.message ?? inner.error?.message;
  return typeof message === 'string' ? message : JSON.stringify(error);
}

/** Waiting and asking again can help with these; the others need another key, model or message. */
const recoverable: ReadonlySet<EngineErrorCode> = new Set([
  'rate_limit_error',
  'upstream_timeout',
  'api_connection_error',
  'service_unavailable',
  'run_in_progress',
]);

export function errorEvent({ code, message, retryAfterMs }: ModelError): ErrorEvent {
  return {
    type: 'error',
    error: message,
    code,
    recoverable: recoverable.has(code),
    ...(retryAfterMs !== undefined && { resetAfterSec: Math.ceil(retryAfterMs / 1000) }),
  };
}
