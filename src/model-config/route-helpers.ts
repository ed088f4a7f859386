// Converts the displayed base URL into those that the engine and the probes use.
import { isLocalHost } from '@kivostrell/protocol-proxy/local-host';
import { endpointSuffixes, type Protocol } from '@kivostrell/protocol-proxy/protocols';
import { withoutEndSlashes } from '../../contracts/end-slashes.ts';

/** A bare public host serves its API below `/v1`; a local server's URL is used as given. */
export function toRequestBaseUrl(visibleBaseUrl: string): string {
  const url = URL.parse(visibleBaseUrl);
  if (!url || isLocalAddress(visibleBaseUrl)) return visibleBaseUrl;
  if (url.pathname === '/') url.pathname = '/v1';
  return url.href.replace(/\/$/, '');
}

/** The base URL for the engine's client, without the path suffix that the client appends. */
export function deriveSdkBaseUrl(
  rootUrl: string,
  protocol: Protocol,
  endpointPath?: string,
): string {
  if (!rootUrl) return rootUrl;
  if (!endpointPath || protocol === 'unknown') return toRequestBaseUrl(rootUrl);
  const suffix = protocol === 'anthropic' ? '/v1/messages' : endpointSuffixes[protocol];
  const prefix = endpointPath.endsWith(suffix)
    ? endpointPath.slice(0, -suffix.length)
    : endpointPath;
  const root = withoutEndSlashes(rootUrl);
  return prefix && !prefix.startsWith('/') ? `${root}/${prefix}` : root + prefix;
}

/** The engine client that speaks a protocol. */
export function protocolToKivoagentProvider(protocol: string): 'anthropic' | 'openai' | 'custom' {
  if (protocol === 'anthropic') return 'anthropic';
  return protocol === 'openai-chat' || protocol === 'openai-responses' ? 'openai' : 'custom';
}

/** The displayed form of a base URL, without its trailing `/v1`. */
export const stripVersionPath = (baseUrl: string): string =>
  withoutEndSlashes(baseUrl.trim()).replace(/(?<=[^/])\/v1$/i, '');

/** A server on this machine or in the local network; it accepts any key. */
export function isLocalAddress(address: string): boolean {
  const url = URL.parse(address.trim());
  return url !== null && isLocalHost(url.hostname);
}

/** The host and port that a key belongs to. Empty for an invalid URL. */
export const hostOf = (url: string | undefined): string => URL.parse(url ?? '')?.host ?? '';

/** The scheme is optional, because it is added when the field loses focus. */
export function isWebAddress(text: string): boolean {
  const address = text.trim();
  // The browser's URL parser accepts spaces in a host.
  if (/\s/.test(address)) return false;
  return hostOf(address) !== '' || hostOf(`https://${address}`) !== '';
}
