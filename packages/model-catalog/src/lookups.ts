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
  return providers
    .filter(({ matchers }) => matchers.hosts.includes(url.hostname))
    .toSorted(
      (one, other) => protocolBasePathScore(url, other) - protocolBasePathScore(url, one),
    )[0];
}

/** The first provider with the URL on one of its hosts, else on one of its domains, or below. */
export function matchProviderByHost(
  url: string,
  providers: readonly ProviderEntry[],
): ProviderEntry | undefined {
  const host = URL.parse(url)?.hostname;
  const isOn = (name: string) => !!host && `.${host}`.endsWith(`.${name.toLowerCase()}`);
  return (
    providers.find(({ matchers }) => matchers.hosts.some(isOn)) ??
    providers.find(({ matchers }) => matchers.domains?.some(isOn))
  );
}

/** The length of the longest base path of the provider's endpoints that the URL lies under, or -1. */
export function protocolBasePathScore(url: URL, { protocols }: ProviderEntry): number {
  const onHost = protocols.filter(({ baseUrl }) => URL.parse(baseUrl)?.hostname === url.hostname);
  return Math.max(-1, ...onHost.map(({ baseUrl }) => depthAbove(url, baseUrl)));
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
  const base = URL.parse(baseUrl)?.pathname.replace(/(?<!\/)\/+$/, '') ?? '';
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

export class EndpointResolutionError extends Error {}

export interface ResolvedEndpoint extends Endpoint {
  /** `provider-default` means that the provider lacks the wanted protocol. */
  source: 'model' | 'provider' | 'provider-default';
}

/** The endpoint of the protocol, else of the model's own protocol, else the provider's default. */
export function resolveEndpoint(
  provider: ProviderEntry,
  modelId?: string,
  protocol?: ProtocolKind,
): ResolvedEndpoint {
  const model = modelId ? findModel(provider, modelId) : undefined;
  const asked = protocol ?? model?.defaultProtocol ?? '(unspecified)';
  for (const tried of [protocol, model?.defaultProtocol]) {
    const fits = (endpoint: Endpoint) => endpoint.protocol === tried;
    const own = model?.endpoints?.find(fits);
    const endpoint = own ?? provider.protocols.find(fits);
    if (!endpoint) continue;
    const source = own ? 'model' : 'provider';
    return { ...endpoint, source: tried === asked ? source : 'provider-default' };
  }
  const endpoint = defaultEndpoint(provider);
  if (endpoint) return { ...endpoint, source: 'provider-default' };
  throw new EndpointResolutionError(
    `provider ${provider.id} has no resolvable endpoint for protocol=${asked} model=${modelId ?? '(none)'}`,
  );
}

export const defaultEndpoint = ({ protocols }: ProviderEntry): Endpoint | undefined =>
  protocols.find(({ isDefault }) => isDefault) ?? protocols[0];
