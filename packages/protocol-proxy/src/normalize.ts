import { ProtocolProxyError } from './error.ts';
import { isLocalHost } from './local-host.ts';

export interface NormalizeResult {
  /** Scheme, host and path, without a trailing slash or an endpoint suffix. */
  canonical: string;
}

const endpointEnd = /\/(?:messages|chat\/completions|completions|responses|models)$/i;

/** Normalizes a URL pasted from a provider's documentation to a base URL. */
export function normalizeBaseUrl(input: string): NormalizeResult {
  const text = input.trim();
  const url = parse(text);
  if (!url || !/^https?:$/.test(url.protocol)) {
    throw new ProtocolProxyError('The base address is no web address', 'NORMALIZE_FAILED');
  }
  const path = url.pathname.replace(/\/{2,}/g, '/').replace(/\/$/, '');
  return { canonical: url.origin + path.replace(endpointEnd, '') };
}

function parse(text: string): URL | undefined {
  if (text === '') return undefined;
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(text)) return URL.parse(text) ?? undefined;
  // "localhost:1234" would parse with "localhost" as its scheme.
  const url = URL.parse(`https://${text}`);
  if (url && isLocalHost(url.hostname)) return URL.parse(`http://${text}`) ?? undefined;
  return url ?? undefined;
}
