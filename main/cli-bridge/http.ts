// Reading requests and writing responses of the CLI bridge.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { isRecord } from '../../contracts/records.ts';
import { sanitizeOutput } from './scrub.ts';

export const MAX_BODY_BYTES = 16 * 1024 * 1024;

/** What a route's handler gets. */
export interface BridgeRequest {
  /** Sanitised; empty for a route without one. */
  appId: string;
  /** The query, overlaid with the JSON body. Not validated. */
  input: Record<string, unknown>;
  /** The revision in `If-Match`. */
  ifMatch: number | undefined;
  leaseId: string | undefined;
  /** Fires when the client has gone. */
  signal: AbortSignal;
  /** For a handler that sets the status or streams. */
  response: ServerResponse;
}

/** Thrown by a handler to refuse a request. The message starts with its code. */
export class BridgeError extends Error {
  readonly status: number;
  readonly details: object;

  constructor(status: number, message: string, details: object = {}) {
    super(message);
    this.status = status;
    this.details = details;
  }
}

export const invalid = (text: string) => new BridgeError(400, `E_INVALID: ${text}`);

export function sendJson(response: ServerResponse, status: number, body: unknown): void {
  const text = JSON.stringify(sanitizeOutput(body));
  response.writeHead(status, {
    'content-type': 'application/json; charset=utf-8',
    'x-content-type-options': 'nosniff',
  });
  response.end(text);
}

/** An empty body reads as an empty object: each handler names the members that it misses. */
export async function readBody(request: IncomingMessage): Promise<Record<string, unknown>> {
  const chunks: Buffer[] = [];
  let size = 0;
  // The connection must outlive a refusal, or the client would never see it.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    size += chunk.length;
    if (size > MAX_BODY_BYTES) {
      throw new BridgeError(413, `E_TOO_LARGE: the body exceeds ${MAX_BODY_BYTES} bytes`);
    }
    chunks.push(chunk);
  }
  if (size === 0) return {};
  let body: unknown;
  try {
    body = JSON.parse(Buffer.concat(chunks).toString('utf8'));
  } catch {
    throw invalid('the body is not valid JSON');
  }
  if (!isRecord(body)) throw invalid('the body must be a JSON object');
  return body;
}

export function optionalText(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

/** Also reads the text of a query. */
export function optionalNumber(value: unknown): number | undefined {
  const number = optionalText(value) ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined;
}

export const clamp = (value: number, min: number, max: number) =>
  Math.min(Math.max(value, min), max);
