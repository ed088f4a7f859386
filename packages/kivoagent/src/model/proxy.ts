// Connects to a provider directly, through the system proxy, or through the environment's proxy.
import { Agent } from 'node:https';
import type { Socket } from 'node:net';
import { connect as connectTls } from 'node:tls';
import { isLoopbackHost } from '@kivostrell/node-kit/loopback-host';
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
  const dispatcher = await findProxyDispatcher(url);
  if (!dispatcher) return fetch(url, request);
  // Node's built-in `fetch` does not accept a dispatcher from another copy of undici.
  const { fetch: fetchThrough } = await import('undici');
  return fetchThrough(url, { ...request, dispatcher } as object) as unknown as Promise<Response>;
}

/**
 * For clients that take a Node agent, such as WebSockets. Returns undefined for a direct connection,
 * and for any without TLS: HTTP proxies seldom pass on their upgrade.
 */
export async function findProxyAgent(url: URL): Promise<Agent | undefined> {
  if (url.protocol !== 'https:' || isLoopbackHost(url.hostname)) return undefined;
  if (!resolveProxy) return new Agent({ proxyEnv: readEnvironment() });
  const proxy = await resolveProxy(url.href);
  if (!proxy) return undefined;
  const agent = new Agent({ proxyEnv: { https_proxy: proxy } });
  // Node ignores SOCKS proxies.
  if (proxy.startsWith('socks5')) agent.createConnection = await createSocksConnector(proxy);
  return agent;
}

async function createSocksConnector(proxy: string): Promise<Agent['createConnection']> {
  const { Socks5ProxyAgent } = await import('undici');
  // The method is missing from undici's types.
  const socks = new Socks5ProxyAgent(proxy) as unknown as {
    createSocks5Connection(host: string, port: number): Promise<Socket>;
  };
  return (options, done) => {
    socks
      .createSocks5Connection(String(options.host), Number(options.port))
      .then((socket) => connectTls({ ...(options as object), socket }))
      .then((socket) => done?.(null, socket), done as (error: Error) => void);
    return undefined;
  };
}

/** For the `fetch` of undici. Returns undefined for a direct connection. */
export async function findProxyDispatcher(url: URL): Promise<Dispatcher | undefined> {
  // Services on this machine are never behind a proxy.
  if (isLoopbackHost(url.hostname)) return undefined;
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

/** The variables as `EnvHttpProxyAgent` understands them, for Node's own agent. */
function readEnvironment() {
  const { HTTPS_PROXY, https_proxy, HTTP_PROXY, http_proxy, NO_PROXY, no_proxy } = process.env;
  const exceptions = (no_proxy ?? NO_PROXY ?? '').split(/[,\s]+/).filter(Boolean);
  return {
    https_proxy: https_proxy || HTTPS_PROXY || http_proxy || HTTP_PROXY,
    // Node would not apply a domain to its subdomains.
    no_proxy: exceptions.flatMap((name) => [name, `.${name}`]).join(),
  };
}
