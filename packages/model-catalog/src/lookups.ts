// Catalog lookups shared by the main process and the shell.
import type { CatalogModel, Endpoint, ProtocolKind, ProviderEntry } from './types.ts';

export const findProviderById = (
  providers: readonly ProviderEntry[],
  id: string,
): ProviderEntry | undefined => providers.find((provider) => provider.id === id);

export const findModel = (provider: ProviderEntry, modelId: string): CatalogModel | undefined =>
  provider.models.find(({ id }) => id === modelId);

/** The provider whose API host matches this URL; undefined for a relay. */
export function detectProviderByRouteBaseUrl(
  baseUrl: string,
  providers: readonly ProviderEntry[],
): ProviderEntry | undefined {
  const url = URL.parse(baseUrl);
  if (!url) return undefined;
  return closestByPath(
    url,
    providers.filter(({ matchers }) => matchers.hosts.includes(url.hostname)),
  );
}

/**
 * Several providers may share a host: the one whose base path is the longest prefix of the URL
 * wins.
 */
export function closestByPath(
  url: URL,
  candidates: readonly ProviderEntry[],
): ProviderEntry | undefined {
  const depth = ({ protocols }: ProviderEntry) =>
    Math.max(-1, ...protocols.map(({ baseUrl }) => depthAbove(url, baseUrl)));
  return candidates.toSorted((one, other) => depth(other) - depth(one))[0];
}

/**
 * The length of the base URL's path if it is a prefix of the URL's path, else -1. Hosts are
 * ignored.
 */
export function depthAbove(url: URL, baseUrl: string): number {
  const base = URL.parse(baseUrl)?.pathname.replace(/\/+$/, '') ?? '';
  return `${url.pathname}/`.startsWith(`${base}/`) ? base.length : -1;
}

export const detectProviderByApiKey = (
  apiKey: string,
  providers: readonly ProviderEntry[],
): ProviderEntry | undefined =>
  providers.find(({ matchers }) =>
    matchers.keyPrefixes?.some((prefix) => apiKey.trim().startsWith(prefix)),
  );

/** The provider's protocols, with the default first. */
export const getSupportedProtocols = (provider: ProviderEntry): ProtocolKind[] => [
  ...new Set(
    [defaultEndpoint(provider), ...provider.protocols].flatMap((endpoint) =>
      endpoint ? [endpoint.protocol] : [],
    ),
  ),
];

/** The endpoint of the protocol, else of the model's own protocol, else the provider's default. */
export function resolveEndpoint(
  provider: ProviderEntry,
  modelId?: string,
  protocol?: ProtocolKind,
): Endpoint {
  const wanted = [protocol, modelId && findModel(provider, modelId)?.defaultProtocol];
  for (const kind of wanted) {
    const endpoint = provider.protocols.find((entry) => entry.protocol === kind);
    if (endpoint) return endpoint;
  }
  const endpoint = defaultEndpoint(provider);
  if (!endpoint) throw new Error(`NO_ENDPOINT: the provider "${provider.id}" lists none`);
  return endpoint;
}

export const defaultEndpoint = ({ protocols }: ProviderEntry): Endpoint | undefined =>
  protocols.find(({ isDefault }) => isDefault) ?? protocols[0];
