// Stores and clears the official login. Its token is the route's API key, and also has a slot of
// its own, so that the user stays logged in while another route is live.
import { findProviderById } from '@kivostrell/model-catalog/lookups';
import {
  getOfficialOrigin,
  isOfficialChannelBaseUrl,
  OFFICIAL_MODEL,
  OFFICIAL_PROVIDER_ID,
  type OfficialModel,
} from '../official-channel/official-route.ts';
import { setConfigured } from '../store/bridge-store.ts';
import { t } from '../store/translate.ts';
import { readRouteValue } from '../store/ui/route-values.ts';
import { getProviders } from './catalog-store.ts';
import { restartWithoutRoute } from './engine-start.ts';
import { getKivoAgentRuntimeApi, noRoute, writeLiveApiKey, writeLiveRoute } from './live-config.ts';
import { makeRouteLive } from './make-route-live.ts';
import { protocolToKivoagentProvider } from './route-helpers.ts';
import { readLiveRouteAndKey, withLiveRoute } from './route-keys.ts';
import { safeEncryptStoreChecked, unwrapDecrypted } from './safe-storage.ts';

const wiring = {
  anthropic: { basePath: '/anthropic', endpointPath: '/v1/messages' },
  'openai-chat': { basePath: '/openai/v1', endpointPath: '/v1/chat/completions' },
};
export type OfficialPersistProtocol = keyof typeof wiring;

/** Where the catalog places the account service; empty for its default address. */
export const getOfficialLoginBase = (): string =>
  findProviderById(getProviders(), OFFICIAL_PROVIDER_ID)?.loginEndpoint ?? '';

export const storeOfficialJwt = (jwt: string) =>
  safeEncryptStoreChecked(getKivoAgentRuntimeApi(), 'kivoagent', 'official-jwt', jwt);

/** `fromCanonical`: an older login, whose token exists only as the live route's key. */
export async function loadStoredOfficialJwt(): Promise<{ jwt?: string; fromCanonical: boolean }> {
  const stored = await getKivoAgentRuntimeApi()
    ?.safeDecryptLoad?.('kivoagent', 'official-jwt')
    .then(unwrapDecrypted, () => undefined);
  if (stored) return { jwt: stored, fromCanonical: false };
  const { route, apiKey } = await readLiveRouteAndKey();
  const isLegacyLogin = apiKey !== '' && isOfficialChannelBaseUrl(route?.baseUrl);
  return isLegacyLogin ? { jwt: apiKey, fromCanonical: true } : { fromCanonical: false };
}

/** Throws if the token can't be stored; the previous route is then still in place. */
export async function persistOfficialLogin(login: {
  jwt: string;
  protocol?: OfficialPersistProtocol;
  model?: OfficialModel;
}): Promise<void> {
  const { jwt, protocol = 'anthropic', model = OFFICIAL_MODEL } = login;
  const { basePath, endpointPath } = wiring[protocol];
  await storeOfficialJwt(jwt);
  const route = {
    'kivoagent-provider-label': t('official.routeLabel'),
    'kivoagent-config-mode': 'connection',
    'kivoagent-connection-mode': 'proxy',
    'kivoagent-provider': protocolToKivoagentProvider(protocol),
    'kivoagent-model': model,
    'kivoagent-base-url': getOfficialOrigin() + basePath,
    'kivoagent-protocol': protocol,
    'kivoagent-endpoint-path': endpointPath,
  };
  await makeRouteLive(route, jwt);
}

/** Never fails. Another channel's live route and key are left alone. */
export async function clearOfficialLogin(): Promise<void> {
  const warn = (error: unknown) => console.warn('[official-channel] not cleared:', error);
  await storeOfficialJwt('').catch(warn);
  try {
    const wasLive = await withLiveRoute('exclusive', async () => {
      if (!isOfficialChannelBaseUrl(readRouteValue('kivoagent-base-url'))) return false;
      await writeLiveApiKey(getKivoAgentRuntimeApi(), '').catch(warn);
      writeLiveRoute(noRoute);
      setConfigured(false);
      return true;
    });
    if (wasLive) await restartWithoutRoute();
  } catch (error) {
    warn(error);
  }
}
