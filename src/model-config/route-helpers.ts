// From the base address that people see to the ones that the engine and the probes work with.
import { isLocalHost } from '@kivostrell/protocol-proxy/local-host';
import { endpointSuffixes, type Protocol } from '@kivostrell/protocol-proxy/protocols';

/** A bare public host serves its API below `/v1`; local servers stand where they are said to. */
export function toRequestBaseUrl(visibleBaseUrl: string): string {
  const url = URL.parse(visibleBaseUrl);
  if (!url || isLocalAddress(visibleBaseUrl)) return visibleBaseUrl;
  if (url.pathname === '/') url.pathname = '/v1';
  return url.href.replace(/\/$/, '');
}

/** What the engine's client needs before the part of the path that it adds by itself. */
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
  const root = rootUrl.replace(/\/+$/, '');
  return prefix && !prefix.startsWith('/') ? `${root}/${prefix}` : root + prefix;
}

/** Which client the engine takes. */
export function protocolToKivoagentProvider(protocol: string): 'anthropic' | 'openai' | 'custom' {
  if (protocol === 'anthropic') return 'anthropic';
  return protocol === 'openai-chat' || protocol === 'openai-responses' ? 'openai' : 'custom';
}

/** The form that people see: a base address without its closing `/v1`. */
export const stripVersionPath = (baseUrl: string): string =>
  baseUrl
    .trim()
    .replace(/\/+$/, '')
    .replace(/(?<=[^/])\/v1$/i, '');

/** A server on this machine or in the local network; it takes any text as its key. */
export function isLocalAddress(address: string): boolean {
  const url = URL.parse(address.trim());
  return url !== null && isLocalHost(url.hostname);
}

/** The host with its port, as the owner of a key; empty for a text that is no address. */
export const hostOf = (url: string | undefined): string => URL.parse(url ?? '')?.host ?? '';

/** Also without its scheme: that is added when the field is left. */
export function isWebAddress(text: string): boolean {
  const address = text.trim();
  // The browser takes blanks within a host.
  if (/\s/.test(address)) return false;
  return hostOf(address) !== '' || hostOf(`https://${address}`) !== '';
}
