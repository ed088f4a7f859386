// The short form of the model setup: a catalog provider, or an OpenAI-compatible relay.
import type { ProviderEntry } from '@kivostrell/model-catalog/types';
import { withoutEndSlashes } from '../../contracts/end-slashes.ts';
import { bumpConfigVersion, setConfigured } from '../store/bridge-store.ts';
import { t } from '../store/translate.ts';
import { type RouteKey, readRouteValue, writeRouteValue } from '../store/ui/route-values.ts';
import { type SavedFormValues, writeCanonicalLocalStorage } from './activate-saved-config.ts';
import { getLegacyDefaultEndpoint } from './catalog-migration.ts';
import {
  getKivoAgentRuntimeApi,
  restoreLiveConfigBestEffort,
  snapshotLiveConfig,
  writeLiveApiKey,
} from './live-config.ts';
import { sanitizeErrorForThrow } from './redaction.ts';
import { hostOf } from './route-helpers.ts';
import { readLiveApiKey, withLiveRoute } from './route-keys.ts';

/** An empty `apiKey` keeps the stored key. */
type QuickRoute = SavedFormValues;

/** Rewrites a relay route that an earlier version stored under its old label. */
export function migrateLegacyRelayRoute(): void {
  const isLegacy = readRouteValue('kivoagent-provider-label') === 'OpenAI Compatible';
  if (!isLegacy || !readRouteValue('kivoagent-base-url')) return;
  writeRouteValue('kivoagent-connection-mode', 'proxy');
  writeRouteValue('kivoagent-provider-label', 'Proxy');
}

export function providerRoute(
  provider: ProviderEntry,
  fields: Pick<QuickRoute, 'selectedLabel' | 'model' | 'apiKey'>,
): QuickRoute {
  const { baseUrl, protocol, endpointPath = '' } = getLegacyDefaultEndpoint(provider);
  return {
    ...fields,
    connectionMode: 'direct',
    configMode: 'official',
    provider: protocol === 'anthropic' ? 'anthropic' : 'openai',
    baseUrl,
    protocol,
    endpointPath,
  };
}

export function relayRoute(fields: Pick<QuickRoute, 'baseUrl' | 'model' | 'apiKey'>): QuickRoute {
  const baseUrl = relayAddress(fields.baseUrl);
  const isStored =
    readRouteValue('kivoagent-connection-mode') === 'proxy' &&
    relayAddress(readRouteValue('kivoagent-base-url')) === baseUrl;
  // At the stored address the connection works as it is, and it need not be OpenAI's protocol.
  const read = (key: RouteKey, otherwise: string) => (isStored && readRouteValue(key)) || otherwise;
  return {
    ...fields,
    baseUrl,
    connectionMode: 'proxy',
    configMode: 'connection',
    selectedLabel: read('kivoagent-provider-label', 'Proxy'),
    provider: read('kivoagent-provider', 'custom'),
    protocol: read('kivoagent-protocol', ''),
    endpointPath: read('kivoagent-endpoint-path', ''),
  };
}

/** The engine appends the endpoint's path itself. */
const relayAddress = (baseUrl: string) =>
  withoutEndSlashes(baseUrl.trim()).replace(/\/(responses|chat\/completions)$/, '');

/** The stored key, but only for the host that it was stored for. */
export async function readStoredKeyFor(baseUrl: string): Promise<string> {
  const storedHost = hostOf(readRouteValue('kivoagent-base-url'));
  return storedHost && storedHost === hostOf(baseUrl) ? readLiveApiKey() : '';
}

/** Throws an error that is safe to show; the previous route is then still in place. */
export async function saveQuickRoute(route: QuickRoute): Promise<void> {
  const apiKey = route.apiKey.trim();
  if (!/^https?:\/\//i.test(route.baseUrl) || !hostOf(route.baseUrl)) {
    throw new Error(t('modelSelector.needsBaseUrl'));
  }
  if (!route.model.trim()) throw new Error(t('modelSelector.needsModel'));
  if (!apiKey && !(await readStoredKeyFor(route.baseUrl))) {
    throw new Error(t('modelSelector.needsKey'));
  }
  const api = getKivoAgentRuntimeApi();
  const snapshot = await snapshotLiveConfig(api, true);
  try {
    await withLiveRoute('exclusive', async () => {
      // The key comes first: if storing it fails, the old key must not go to the new address.
      if (apiKey) await writeLiveApiKey(api, apiKey);
      writeCanonicalLocalStorage(route);
    });
  } catch (failure) {
    await restoreLiveConfigBestEffort(snapshot, api);
    const error = sanitizeErrorForThrow(failure);
    console.error('[KivoAgentConfig] save failed:', error);
    throw new Error(t('modelSelector.saveFailed', { reason: error.message }));
  }
  bumpConfigVersion();
  setConfigured(true);
}
