// Fetches the model list of a custom base URL. On any failure the user types the model name.
import type { ProtocolKind, ProviderEntry } from '@kivostrell/model-catalog/types';
import { withoutEndSlashes } from '../../../contracts/end-slashes.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { desktopAPI } from '../../desktop-api.ts';
import {
  filterModelIdsByProvider,
  findKnownProvider,
  listingEndpoint,
  modelIds,
  resolveModelListUrl,
} from '../catalog-migration.ts';
import { getProviders } from '../catalog-store.ts';
import { detectProtocol, fetchModels } from '../provider-clients.ts';
import { hostOf, isLocalAddress, toRequestBaseUrl } from '../route-helpers.ts';
import { change, claimKey, getForm, targetHostOf } from './change.ts';

const MIN_BASE_URL_LEN_FOR_DETECT = 10;
const minKeyLength = 6;

let listRun = 0;

/** Runs from the refresh button, after typing a key, and after the base URL is normalized. */
export async function runFetchCustomModels(): Promise<void> {
  const run = ++listRun;
  // Bind the key to this host even if no request follows, so it is never sent to another.
  claimKey(targetHostOf(getForm()));
  const { customBaseUrl, knownProvider, apiKey } = getForm();
  const baseUrl = customBaseUrl.trim();
  const isKey = apiKey.trim().length >= (isLocalAddress(baseUrl) ? 1 : minKeyLength);
  if (!URL.canParse(baseUrl) || baseUrl.length < MIN_BASE_URL_LEN_FOR_DETECT || !isKey) return;
  const provider = knownProvider ?? findKnownProvider(baseUrl, getProviders());
  if (provider?.disableDynamicModels)
    return change({ customFetchedModels: catalogModels(provider) });

  change({ customFetchingModels: true, hasNoModelList: false });
  let ids: string[] | null = null;
  try {
    ids = await listModels(baseUrl, provider);
  } catch (error) {
    console.warn('[setup] models fetch failed → manual entry + hints:', messageOf(error));
  }
  // The base URL or the key changed in the meantime.
  if (run !== listRun) return;
  const models = ids?.length ? ids : provider ? catalogModels(provider) : null;
  change({
    customFetchingModels: false,
    customFetchedModels: models,
    hasNoModelList: models === null,
  });
}

/** Discards a pending model list, when the base URL changes or the screen closes. */
export function dropModelList(): void {
  listRun++;
  change({ customFetchingModels: false });
}

async function listModels(baseUrl: string, provider: ProviderEntry | undefined): Promise<string[]> {
  if (provider?.protocols.length) {
    const { protocol, baseUrl: base } = listingEndpoint(provider);
    console.info(
      '[setup] known provider:',
      provider.id,
      '— using',
      protocol,
      'for /models at',
      base,
    );
    return fetchModelsAt(base, protocol, baseUrl, provider);
  }
  const requestUrl = toRequestBaseUrl(baseUrl);
  const apiKey = claimKey(hostOf(requestUrl));
  if (!apiKey) return [];
  const { protocol } = await detectProtocol(requestUrl, apiKey, { timeoutMs: 800 });
  if (protocol === 'unknown') {
    console.info('[setup] protocol unknown after probe → manual model entry');
    return [];
  }
  if (getForm().customBaseUrl.trim() !== baseUrl) return [];
  change({ detectedProtocol: protocol });
  const ids = await fetchModelsAt(requestUrl, protocol, baseUrl);
  if (ids.length > 0) return ids;
  console.info('[setup] /v1/models empty → retry /models at root');
  return fetchModelsAt(withoutEndSlashes(baseUrl), protocol, baseUrl);
}

async function fetchModelsAt(
  base: string,
  protocol: ProtocolKind,
  visibleBaseUrl: string,
  provider?: ProviderEntry,
): Promise<string[]> {
  const apiKey = claimKey(hostOf(base));
  if (!apiKey) return [];
  const modelsUrl = provider && resolveModelListUrl(provider, visibleBaseUrl, protocol);
  const listFromCatalog = modelsUrl && desktopAPI()?.fetchModels;
  try {
    const isAnthropic = protocol === 'anthropic';
    const ids = listFromCatalog
      ? await listFromCatalog({ baseUrl: base, apiKey, isAnthropic, modelsUrl })
      : (await fetchModels(base, apiKey, protocol, { timeoutMs: 5000 })).map(({ id }) => id);
    return filterModelIdsByProvider(provider, ids, { customBaseUrl: visibleBaseUrl });
  } catch (error) {
    console.warn(`[setup] fetchModels at ${base} failed:`, messageOf(error));
    return [];
  }
}

const catalogModels = (provider: ProviderEntry) =>
  provider.models.length > 0 ? modelIds(provider) : null;
