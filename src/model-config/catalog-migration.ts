// Catalog lookups for the screens: the provider of a URL or key, its models and its model list URL.
// A URL outside a provider's own hosts is a relay, to which none of the provider's settings apply.
import {
  closestByPath,
  defaultEndpoint,
  depthAbove,
  detectProviderByApiKey,
  detectProviderByRouteBaseUrl,
  matchProviderByHost,
} from '@kivostrell/model-catalog/lookups';
import type {
  Endpoint,
  ModelFilter,
  ProtocolKind,
  ProviderEntry,
} from '@kivostrell/model-catalog/types';
import type { Locale } from '../../contracts/texts/translator.ts';
import { desktopAPI } from '../desktop-api.ts';
import { getCatalogGlobalModelFilter } from './catalog-store.ts';

type Providers = readonly ProviderEntry[];

/** By its API hosts, else by the domains of its other sites. */
export function findKnownProvider(url: string, providers: Providers): ProviderEntry | undefined {
  const byHost = detectProviderByRouteBaseUrl(url, providers);
  const parsed = URL.parse(url);
  if (byHost || !parsed) return byHost;
  const isOn = (domain: string) => `.${parsed.hostname}`.endsWith(`.${domain}`);
  const onDomain = providers.filter(({ matchers }) => matchers.domains?.some(isOn));
  return closestByPath(parsed, onDomain) ?? matchProviderByHost(url, providers);
}

export const isOnProviderHost = (provider: ProviderEntry, baseUrl: string): boolean =>
  provider.matchers.hosts.includes(URL.parse(baseUrl)?.hostname ?? '');

export const modelIds = (provider: ProviderEntry): string[] => provider.models.map(({ id }) => id);
export const defaultModelId = (provider: ProviderEntry): string | undefined =>
  provider.models[0]?.id;

export const localizedProviderLabel = ({ label }: ProviderEntry, locale: Locale): string =>
  label[locale] || label.en;

/** Also finds a label that was stored in the other language. */
export const findProviderByLegacyLabel = (
  providers: Providers,
  label: string,
): ProviderEntry | undefined =>
  providers.find(
    ({ label: own, ui }) =>
      label !== '' && [own.en, own.zh, ui.legacyId].some((known) => known === label),
  );

export function detectLegacyLabelByApiKey(
  apiKey: string,
  providers: Providers,
  locale: Locale,
): string | undefined {
  const provider = detectProviderByApiKey(apiKey, providers);
  return provider && localizedProviderLabel(provider, locale);
}

export function getLegacyDefaultEndpoint(
  provider: ProviderEntry,
): Pick<Endpoint, 'baseUrl' | 'protocol' | 'endpointPath'> {
  const endpoint = defaultEndpoint(provider);
  if (!endpoint) throw new Error(`NO_ENDPOINT: the provider "${provider.id}" lists none`);
  const { baseUrl, protocol, endpointPath, path } = endpoint;
  return { baseUrl, protocol, endpointPath: endpointPath || path };
}

/** The ids of the provider's chat models. Empty when the request fails. */
export async function fetchProviderModelsLive(
  provider: ProviderEntry,
  apiKey: string,
  customBaseUrl?: string,
): Promise<string[]> {
  if (provider.disableDynamicModels) return modelIds(provider);
  const { protocol, baseUrl, modelsUrl } = resolveModelFetchEndpoint(provider, customBaseUrl);
  const isAnthropic = protocol === 'anthropic';
  const request = { baseUrl, apiKey, isAnthropic, ...(modelsUrl && { modelsUrl }) };
  const ids = await desktopAPI()
    ?.fetchModels?.(request)
    .catch(() => []);
  return filterModelIdsByProvider(provider, ids ?? [], { customBaseUrl: baseUrl });
}

/** Undefined for a relay, whose key must never be sent to the provider's own host. */
export function resolveModelListUrl(
  provider: ProviderEntry,
  baseUrl: string,
  protocol?: ProtocolKind,
): string | undefined {
  if (!isOnProviderHost(provider, baseUrl)) return undefined;
  const endpoint = provider.protocols.find((entry) => entry.protocol === protocol);
  return endpoint?.modelsUrl ?? provider.modelsUrl;
}

interface ModelFetchEndpoint {
  protocol: ProtocolKind;
  baseUrl: string;
  modelsUrl: string | undefined;
}

/** Where a provider's models are listed, and which protocol authenticates the request. */
export function resolveModelFetchEndpoint(
  provider: ProviderEntry,
  customBaseUrl?: string,
): ModelFetchEndpoint {
  const { protocols } = provider;
  const fallback = listingEndpoint(provider);
  if (customBaseUrl) {
    const { protocol } = deepestAbove(customBaseUrl, protocols) ?? fallback;
    const modelsUrl = resolveModelListUrl(provider, customBaseUrl, protocol);
    return { protocol, baseUrl: customBaseUrl, modelsUrl };
  }
  const modelsUrl = provider.modelsUrl ?? fallback.modelsUrl;
  const { protocol, baseUrl } = (modelsUrl && deepestAbove(modelsUrl, protocols)) || fallback;
  return { protocol, baseUrl, modelsUrl };
}

/** Prefers the OpenAI-style endpoints, since the others often have no model list. */
export function listingEndpoint(provider: ProviderEntry): Endpoint {
  const { protocols } = provider;
  const endpoint =
    protocols.find(({ protocol }) => protocol === 'openai-chat') ??
    protocols.find(({ protocol }) => protocol === 'openai-responses') ??
    protocols[0];
  if (!endpoint) throw new Error(`NO_ENDPOINT: the provider "${provider.id}" lists none`);
  return endpoint;
}

function deepestAbove(url: string, endpoints: readonly Endpoint[]): Endpoint | undefined {
  const parsed = URL.parse(url);
  if (!parsed) return undefined;
  const depth = ({ baseUrl }: Endpoint) => depthAbove(parsed, baseUrl);
  return endpoints
    .filter((endpoint) => depth(endpoint) >= 0)
    .toSorted((one, other) => depth(other) - depth(one))[0];
}

/** The wanted model, else its dated successor, else the first. */
export function pickFetchedModelId(wanted: string, fetched: readonly string[]): string {
  if (fetched.includes(wanted)) return wanted;
  const stem = wanted.replaceAll('.', '-');
  // A short name such as "gpt-4" is a prefix of other models' names.
  const isLong = stem.split('-').length >= 4;
  const successor = isLong && fetched.find((id) => id.startsWith(`${stem}-`));
  return successor || (fetched[0] ?? wanted);
}

export function filterModelIdsByProvider(
  provider: ProviderEntry | undefined,
  ids: readonly string[],
  options: { customBaseUrl?: string; globalModelFilter?: ModelFilter } = {},
): string[] {
  const { customBaseUrl, globalModelFilter = getCatalogGlobalModelFilter() } = options;
  const isRelay = provider && customBaseUrl ? !isOnProviderHost(provider, customBaseUrl) : false;
  const filters = [globalModelFilter, isRelay ? undefined : provider?.modelFilter].map(compile);
  return ids.filter((id) => filters.every((isWanted) => isWanted(id)));
}

function compile(filter: ModelFilter = {}): (id: string) => boolean {
  const allow = patternsOf(filter.allow);
  const deny = patternsOf(filter.deny);
  return (id) =>
    !deny.some((pattern) => pattern.test(id)) &&
    (allow.length === 0 || allow.some((pattern) => pattern.test(id)));
}

/** Skips invalid patterns, so that one of them can't break the whole list. */
function patternsOf(sources: readonly string[] = []): RegExp[] {
  return sources.flatMap((source) => {
    try {
      return [new RegExp(source, 'i')];
    } catch {
      console.warn(`[catalog] a model filter holds a broken pattern: ${source}`);
      return [];
    }
  });
}
