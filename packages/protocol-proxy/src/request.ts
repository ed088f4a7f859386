// One short request to a provider, with an overall timeout and a size limit. Redirects are not
// followed, since they would leak the API key.

export type Fetch = (url: URL, init: RequestInit) => Promise<Response>;

export interface RequestOptions {
  timeoutMs: number;
  /** An alternative `fetch`, such as one that uses a proxy. */
  fetch?: Fetch | undefined;
  maxBytes?: number | undefined;
}

export interface ProviderResponse {
  status: number;
  /** Truncated to `maxBytes`. */
  text: string;
  /** Undefined if the body is not JSON. */
  json: unknown;
}

export async function sendRequest(
  url: URL,
  init: RequestInit,
  options: RequestOptions,
): Promise<ProviderResponse> {
  const { timeoutMs, fetch: send = fetch, maxBytes = 8_000_000 } = options;
  const signal = AbortSignal.timeout(timeoutMs);
  const response = await send(url, { ...init, signal, redirect: 'manual' });
  const text = (await readUpTo(maxBytes, response)).toString('utf8');
  return { status: response.status, text, json: parse(text) };
}

export const isTimeout = (error: unknown): boolean =>
  error instanceof Error && error.name === 'TimeoutError';

/** What the body of a provider's error response says; empty if it has no message. */
export function readErrorMessage(body: string): string {
  const value = parse(body);
  return value === undefined ? body.trim() : [...new Set(messagesIn(value))].join(': ');
}

const messageField = /^(?:error|detail|raw)$|(?:message|msg)$/i;

/** Providers agree on no shape, and a gateway quotes the response of the provider behind it. */
function messagesIn(value: unknown, field = 'message'): string[] {
  if (typeof value === 'string') {
    if (!messageField.test(field)) return [];
    const quoted = parse(value);
    return typeof quoted === 'object' ? messagesIn(quoted) : [value.trim()].filter(Boolean);
  }
  if (typeof value !== 'object' || !value) return [];
  return Object.entries(value).flatMap(([name, part]) =>
    messagesIn(part, Array.isArray(value) ? field : name),
  );
}

export async function readUpTo(maxBytes: number, response: Response): Promise<Buffer> {
  const reader = response.body?.getReader();
  if (!reader) return Buffer.alloc(0);
  if (maxBytes === 0) {
    await reader.cancel();
    return Buffer.alloc(0);
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  for (let next = await reader.read(); !next.done; next = await reader.read()) {
    chunks.push(next.value);
    size += next.value.length;
    if (size < maxBytes) continue;
    await reader.cancel();
    break;
  }
  return Buffer.concat(chunks).subarray(0, maxBytes);
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
