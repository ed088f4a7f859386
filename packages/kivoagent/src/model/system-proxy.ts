// Turns the answer of the system's proxy settings for a URL into a proxy's address.
import type { ProxyResolver } from './proxy.ts';

const proxySchemes: Readonly<Record<string, string>> = {
  PROXY: 'http',
  HTTP: 'http',
  HTTPS: 'http',
  SOCKS: 'socks5',
  SOCKS5: 'socks5',
  SOCKS5H: 'socks5',
  SOCKS4: 'socks4',
};

/** `askSystem` answers like an auto-config script. Without a resolver, the proxy variables apply. */
export function createProxyResolver(
  askSystem: (url: string) => Promise<string>,
): ProxyResolver | undefined {
  // An answer's proxy is always reached without TLS, which would expose such a proxy's password.
  const hasTlsProxy = Object.entries(process.env).some(
    ([name, value]) => /^https?_proxy$/i.test(name) && /^https:/i.test(value ?? ''),
  );
  return hasTlsProxy ? undefined : async (url) => pickFirstCandidate(await askSystem(url));
}

/** The first usable entry of an auto-config answer such as "PROXY a:1; PROXY b:2; DIRECT". */
export function pickFirstCandidate(pacResult: string): string | undefined {
  for (const entry of pacResult.split(';')) {
    if (/^\s*DIRECT(\s+\S+)?\s*$/i.test(entry)) return undefined;
    const proxy = normalizePacEntry(entry);
    if (proxy) return proxy;
  }
  return undefined;
}

/** Undefined for "DIRECT" and for an unusable entry. */
function normalizePacEntry(entry: string): string | undefined {
  const [, verb = '', target] = /^\s*(\S+)\s+(\S+)\s*$/.exec(entry) ?? [];
  const scheme = proxySchemes[verb.toUpperCase()];
  return scheme && `${scheme}://${target}`;
}
