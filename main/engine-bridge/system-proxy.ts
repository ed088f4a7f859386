// Finds the proxy that the operating system's settings choose for a URL.
import { findDesktop } from '../core/desktop.ts';

const proxySchemes: Readonly<Record<string, string>> = {
  PROXY: 'http',
  HTTP: 'http',
  HTTPS: 'http',
  SOCKS: 'socks5',
  SOCKS5: 'socks5',
  SOCKS5H: 'socks5',
  SOCKS4: 'socks4',
};

/** Undefined where the desktop can't tell; the engine then follows the proxy variables. */
export function findSystemProxyResolver() {
  const session = findDesktop()?.defaultSession;
  // An answer's proxy is always reached without TLS, which would expose such a proxy's password.
  const hasTlsProxy = Object.entries(process.env).some(
    ([name, value]) => /^https?_proxy$/i.test(name) && /^https:/i.test(value ?? ''),
  );
  return session && !hasTlsProxy ? (url: string) => resolveSystemProxy(session, url) : undefined;
}

/** A proxy URL, or undefined for a direct connection. */
async function resolveSystemProxy(
  session: { resolveProxy(url: string): Promise<string> },
  url: string,
): Promise<string | undefined> {
  return pickFirstCandidate(await session.resolveProxy(url));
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
