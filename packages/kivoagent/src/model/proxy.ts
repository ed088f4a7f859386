// Connects to a provider directly, through the system proxy, or through the environment's proxy.
import type { Dispatcher } from 'undici';

export type ProxyResolver = (url: string) => Promise<string | undefined> | string | undefined;

let resolveProxy: ProxyResolver | undefined;
const agents = new Map<string, Dispatcher>();

/**
 * Lets the host choose the proxy for each URL. Without a resolver, the proxy environment variables
 * apply.
 */
export function setSystemProxyOverride(resolver: ProxyResolver | undefined): void {
  resolveProxy = resolver;
}

/**
 * Never follows a redirect: it could carry a key to another host, or lead to an address that the
 * caller does not allow.
 */
export async function fetchThroughProxy(url: URL, init: RequestInit): Promise<Response> {
  const request = { ...init, redirect: 'manual' as const };
  const dispatcher = await proxyFor(url);
  if (!dispatcher) return fetch(url, request);
  // Node's built-in `fetch` does not accept a dispatcher from another copy of undici.
  const { fetch: fetchThrough } = await import('undici');
  return fetchThrough(url, { ...request, dispatcher } as object) as unknown as Promise<Response>;
}

/** Returns undefined for a direct connection. */
async function proxyFor(url: URL): Promise<Dispatcher | undefined> {
  // Models on this machine are never behind a proxy.
  if (/^(localhost|127\.[\d.]+|\[::1\])$/.test(url.hostname)) return undefined;
  const proxy = resolveProxy ? await resolveProxy(url.href) : environmentKey();
  if (!proxy) return undefined;
  const known = agents.get(proxy);
  if (known) return known;
  const { EnvHttpProxyAgent, ProxyAgent, Socks5ProxyAgent } = await import('undici');
  const agent = !resolveProxy
    ? new EnvHttpProxyAgent()
    : proxy.startsWith('socks5')
      ? new Socks5ProxyAgent(proxy)
      : new ProxyAgent(proxy);
  agents.set(proxy, agent);
  return agent;
}

/** A cache key only: `EnvHttpProxyAgent` reads these variables, and `NO_PROXY`, itself. */
function environmentKey(): string | undefined {
  const { HTTPS_PROXY, https_proxy, HTTP_PROXY, http_proxy } = process.env;
  const values = [HTTPS_PROXY ?? https_proxy, HTTP_PROXY ?? http_proxy].filter(Boolean);
  return values.length > 0 ? `environment ${values.join(' ')}` : undefined;
}
