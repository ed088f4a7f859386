// Connections on behalf of untrusted code. Host names are checked inside the socket's own lookup,
// so the address that was checked is the one connected to, whatever the name resolves to next time.
import dns from 'node:dns';
import type { LookupFunction } from 'node:net';
import { Agent, type Dispatcher, fetch, Headers, type RequestInit, type Response } from 'undici';
import {
  type BlockReason,
  findHostBlock,
  networkCapabilityForUrl,
  shouldBlockNetworkRequest,
} from './address-guard.ts';

export class BlockedAddressError extends Error {
  readonly reason: BlockReason;
  readonly isRedirect: boolean;

  constructor(target: string, reason: BlockReason, isRedirect = false) {
    super(`${isRedirect ? 'Redirect' : 'Request'} to ${target} blocked: ${reason}`);
    this.reason = reason;
    this.isRedirect = isRedirect;
  }
}

const maxRedirects = 5;
const redirectStatuses = [301, 302, 303, 307, 308];
const credentialHeaders = ['authorization', 'cookie', 'proxy-authorization'];

/** A socket's `lookup` option. Sockets skip it for IP literals, so check the URL as well. */
export function guardedLookup(capabilities: readonly string[]): LookupFunction {
  return (hostname, options, callback) =>
    dns.lookup(hostname, { ...options, all: true }, (error, found) => {
      if (error) return callback(error, []);
      const reasons = found.map(({ address }) => findHostBlock(address, capabilities));
      const allowed = found.filter((_, index) => !reasons[index]);
      const [first] = allowed;
      if (!first) callback(new BlockedAddressError(hostname, reasons[0] ?? 'invalid_url'), []);
      else if (options.all) callback(null, allowed);
      else callback(null, first.address, first.family);
    });
}

/**
 * For a connection through a proxy, which looks the name up by itself. One that only the proxy knows
 * passes; one that leads to a blocked address here throws `BlockedAddressError`.
 */
export function checkProxiedHost(host: string, capabilities: readonly string[]): Promise<void> {
  return new Promise((resolve, reject) =>
    guardedLookup(capabilities)(host.replace(/^\[|\]$/g, ''), { all: true }, (error) =>
      error instanceof BlockedAddressError ? reject(error) : resolve(),
    ),
  );
}

type FindProxy = (url: URL) => Promise<Dispatcher | undefined>;

/**
 * Like `fetch`, but throws `BlockedAddressError` if the URL or any redirect leads to an address that
 * the capabilities don't cover. After five redirects the next one is returned as it is.
 */
export async function guardedFetch(
  url: string,
  init: RequestInit,
  capabilities: readonly string[],
  findProxy?: FindProxy,
): Promise<Response> {
  let target = url;
  let request = init;
  for (let redirects = 0; ; redirects++) {
    const response = await fetchOnce(target, request, {
      capabilities,
      findProxy,
      isRedirect: redirects > 0,
    });
    const location = response.headers.get('location');
    const isRedirect = redirectStatuses.includes(response.status) && location !== null;
    if (!isRedirect || redirects === maxRedirects) return response;
    await response.body?.cancel();
    const next = URL.parse(location, target);
    request = redirected(request, response.status, next?.origin === new URL(target).origin);
    target = next?.href ?? location;
  }
}

interface FetchOptions {
  capabilities: readonly string[];
  findProxy: FindProxy | undefined;
  isRedirect: boolean;
}

async function fetchOnce(
  url: string,
  init: RequestInit,
  { capabilities, findProxy, isRedirect }: FetchOptions,
): Promise<Response> {
  const decision = shouldBlockNetworkRequest(url, capabilities);
  if (decision.blocked) throw new BlockedAddressError(url, decision.reason, isRedirect);
  try {
    // Services on this computer and in the home network are never behind the proxy.
    const proxy = networkCapabilityForUrl(url) ? undefined : await findProxy?.(new URL(url));
    if (proxy) await checkProxiedHost(new URL(url).hostname, capabilities);
    const dispatcher = proxy ?? agentFor(capabilities);
    return await fetch(url, { ...init, redirect: 'manual', dispatcher });
  } catch (error) {
    const blocked = [error, (error as Error).cause].find(
      (one) => one instanceof BlockedAddressError,
    );
    throw blocked ? new BlockedAddressError(url, blocked.reason, isRedirect) : error;
  }
}

/** The request to repeat at a redirect's target, as a browser would make it. */
function redirected(init: RequestInit, status: number, isSameOrigin: boolean): RequestInit {
  const headers = new Headers(init.headers);
  if (!isSameOrigin) for (const name of credentialHeaders) headers.delete(name);
  const method = init.method?.toUpperCase();
  const becomesGet = status === 303 ? method !== 'HEAD' : status < 303 && method === 'POST';
  if (!becomesGet) return { ...init, headers };
  headers.delete('content-type');
  return { ...init, headers, method: 'GET', body: null };
}

const agents = new Map<string, Agent>();

/** One pool per level of access: a pooled connection is reused without a new lookup. */
function agentFor(capabilities: readonly string[]): Agent {
  const access = ['lan_network', 'local_network'].find((name) => capabilities.includes(name)) ?? '';
  // The caller's abort signal is the only time limit.
  const agent =
    agents.get(access) ??
    new Agent({ connect: { lookup: guardedLookup([access]) }, headersTimeout: 0, bodyTimeout: 0 });
  agents.set(access, agent);
  return agent;
}
