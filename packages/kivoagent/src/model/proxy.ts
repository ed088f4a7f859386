// Finds the way to a provider: direct, through the system's proxy, or through the environment's.
import type { Dispatcher } from 'undici';

export type ProxyResolver = (url: string) => Promise<string | undefined> | string | undefined;

let resolveProxy: ProxyResolver | undefined;
const agents = new Map<string, Dispatcher>();

/** The host names the proxy for an address, or none. Without a resolver the environment decides. */
export function setSystemProxyOverride(resolver: ProxyResolver | undefined): void {
  resolveProxy = resolver;
}

/** Sends a request that holds a key. It follows no redirect: the key would go with it. */
export async function fetchThroughProxy(url: URL, init: RequestInit): Promise<Response> {
  const request = { ...init, redirect: 'manual' as const };
  const dispatcher = await proxyFor(url);
  if (!dispatcher) return fetch(url, request);
  // The built-in client takes no proxy of another copy of the library.
  const { fetch: fetchThrough } = await import('undici');
  return fetchThrough(url, { ...request, dispatcher } as object) as unknown as Promise<Response>;
}

/** Undefined: the request goes out directly. */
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

/** The agent for the environment reads these by itself, `NO_PROXY` too. */
function environmentKey(): string | undefined {
  const { HTTPS_PROXY, https_proxy, HTTP_PROXY, http_proxy } = process.env;
  const values = [HTTPS_PROXY ?? https_proxy, HTTP_PROXY ?? http_proxy].filter(Boolean);
  return values.length > 0 ? `environment ${values.join(' ')}` : undefined;
}
