// The HTTP client of everything that talks to the marketplace.
import { messageOf } from '../../contracts/message-of.ts';
import { fetchThroughSystemProxy } from '../engine-bridge/proxied-fetch.ts';

export interface HttpRequest {
  method?: string;
  headers: Record<string, string>;
  body?: Uint8Array | string;
  signal?: AbortSignal;
}

export type HttpClient = (url: string, request: HttpRequest) => Promise<Response>;

const MAX_REDIRECTS = 10;

/** Follows the system's proxy settings, and redirects. Another origin never gets the token. */
export const proxiedFetch: HttpClient = async (address, first) => {
  let [url, request] = [new URL(address), first];
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    if (!/^https?:$/.test(url.protocol)) throw new Error('not a web address');
    const response = await fetchThroughSystemProxy(url, request as RequestInit);
    const { status, headers } = response;
    const location = [301, 302, 303, 307, 308].includes(status) && headers.get('location');
    if (!location) return response;
    await response.body?.cancel();
    const next = new URL(location, url);
    if (next.origin !== url.origin) {
      const { Authorization: _, ...anonymous } = request.headers;
      request = { ...request, headers: anonymous };
    }
    if (status === 303 || (status < 303 && request.method === 'POST')) {
      request = { ...request, method: 'GET', body: undefined };
    }
    url = next;
  }
  throw new Error('too many redirects');
};

/** Bypasses any proxy. */
export const directFetch: HttpClient = (url, request) => fetch(url, request as RequestInit);

/** The cause behind Node's "fetch failed", without any address: a signed one is a credential. */
export function describeNetworkError(error: unknown): string {
  const cause = error instanceof Error && error.cause instanceof Error ? error.cause : error;
  const text = messageOf(cause) || String((cause as NodeJS.ErrnoException).code ?? 'network error');
  return text.replace(/\S*(:\/\/|\?\S+=)\S*/g, '[address]');
}
