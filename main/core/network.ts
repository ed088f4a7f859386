// The HTTP client for outside services: it follows the user's proxy settings and redirects.
import { fetchThroughProxy, findProxyDispatcher } from '@kivostrell/kivoagent/model/proxy';
import { messageOf } from '../../contracts/message-of.ts';

export interface HttpRequest {
  method?: string;
  headers: Record<string, string>;
  body?: Uint8Array | string;
  signal?: AbortSignal;
}

export type HttpClient = (url: string, request: HttpRequest) => Promise<Response>;

const MAX_REDIRECTS = 10;
const PIECE_BYTES = 64 * 1024;

/** Follows the system's proxy settings. */
export const proxiedFetch: HttpClient = (url, request) =>
  followRedirects(fetchThroughProxy, url, request);

/** Bypasses any proxy. */
export const directFetch: HttpClient = (url, request) =>
  followRedirects((hop, init) => fetch(hop, { ...init, redirect: 'manual' }), url, request);

/**
 * For downloads that may come from certain addresses only. `check` throws for any other, and is
 * called for each redirect too. The response may be an error.
 */
export async function fetchChecked(
  address: string,
  check: (url: URL) => void,
  signal?: AbortSignal,
): Promise<Response> {
  let url = new URL(address);
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    check(url);
    const response = await fetchThroughProxy(url, { signal });
    const location = response.headers.get('location');
    if (response.ok || !location) return response;
    await response.body?.cancel();
    url = new URL(location, url);
  }
  throw new Error(`${address} redirects too often`);
}

/**
 * For an address that an app has chosen. Reaches this computer and the home network only with the app's
 * capabilities for them. `check` throws for an outside address that won't do, redirects included.
 */
export async function fetchForApp(
  address: string,
  init: { headers?: Record<string, string>; signal: AbortSignal },
  capabilities: readonly string[],
  check: (url: URL) => void = () => {},
): Promise<Response> {
  // The HTTP client is large, and most starts need none.
  const { guardedFetch } = await import('@kivostrell/node-kit/guarded-network');
  const response = await guardedFetch(address, init, capabilities, (url) => {
    check(url);
    return findProxyDispatcher(url);
  });
  return response as unknown as Response;
}

/** Another origin never gets the token. */
async function followRedirects(
  send: (url: URL, init: RequestInit) => Promise<Response>,
  address: string,
  first: HttpRequest,
): Promise<Response> {
  let [url, request] = [new URL(address), first];
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    if (!/^https?:$/.test(url.protocol)) throw new Error('not a web address');
    const response = await send(url, toRequestInit(request));
    const { status, headers } = response;
    const location = [301, 302, 303, 307, 308].includes(status) && headers.get('location');
    if (!location) return response;
    await response.body?.cancel();
    const next = new URL(location, url);
    if (next.origin !== url.origin) {
      const anonymous = Object.entries(request.headers).filter(
        ([name]) => name.toLowerCase() !== 'authorization',
      );
      request = { ...request, headers: Object.fromEntries(anonymous) };
    }
    if (status === 303 || (status < 303 && request.method === 'POST')) {
      request = { ...request, method: 'GET', body: undefined };
    }
    url = next;
  }
  throw new Error('too many redirects');
}

/**
 * Node ends a request if one write takes longer than five minutes. A package sent in one write would
 * therefore never arrive over a slow line.
 */
function toRequestInit({ body, headers, ...rest }: HttpRequest): RequestInit {
  if (!(body instanceof Uint8Array)) return { ...rest, headers, body };
  const length = { 'Content-Length': String(body.length) };
  const inPieces: object = { body: piecesOf(body), duplex: 'half' };
  return { ...rest, headers: { ...headers, ...length }, ...inPieces };
}

async function* piecesOf(bytes: Uint8Array) {
  for (let start = 0; start < bytes.length; start += PIECE_BYTES) {
    yield bytes.subarray(start, start + PIECE_BYTES);
  }
}

/** The cause behind Node's "fetch failed", without any address: a signed one is a credential. */
export function describeNetworkError(error: unknown): string {
  const cause = error instanceof Error && error.cause instanceof Error ? error.cause : error;
  const text = messageOf(cause) || String((cause as NodeJS.ErrnoException).code ?? 'network error');
  return text.replace(/\S+/g, (word) => (isAddress(word) ? '[address]' : word));
}

function isAddress(word: string): boolean {
  const query = word.indexOf('?');
  return word.includes('://') || (query >= 0 && word.includes('=', query + 2));
}
