import type { PublicEnvModelConfig } from '../../contracts/ipc/engine.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { desktopAPI } from '../desktop-api.ts';
import { catalogLoaded, getProviders } from '../model-config/catalog-store.ts';
import { type EngineRouteConfig, readLiveRouteAndKey } from '../model-config/route-keys.ts';
import { normalizeEngineRouteConfig } from '../model-config/route-normalization.ts';
import { upsertSavedConfig } from '../model-config/saved-configs.ts';
import { isOfficialChannelBaseUrl } from '../official-channel/official-route.ts';
import { readPreference } from '../store/ui/preferences.ts';
import { initAppHealthListener } from './app-health-listener.ts';
import { useKivoAgentBridge } from './bridge-store.ts';
import { initCommandApprovalListener } from './command-approval-listener.ts';
import { initListener, mirrorEngineStatus } from './event-listener.ts';
import { sendKivoAgentFeedback } from './run-dispatch.ts';

const { setState: set, getState: get } = useKivoAgentBridge;

/** Starts the engine with the stored route, or attaches to it; true when it runs. */
export async function startEngine(): Promise<boolean> {
  const version = get()._configVersion;
  const [{ route: stored, apiKey }, environment] = await Promise.all([
    readLiveRouteAndKey(),
    readEnvironmentRoute(),
    catalogLoaded(),
  ]);
  // Without a key only the environment's own route can start, and it does so as it stands.
  const route =
    stored && apiKey ? normalizeEngineRouteConfig(stored, getProviders()) : (stored ?? environment);
  if (!route) {
    set({ engineUiState: 'no-config', configured: false });
    return false;
  }
  // The main process adds the environment's key by itself; it never comes here.
  if (!apiKey && !routeMatchesEnvConfig(route, environment)) {
    set({ engineUiState: 'no-apikey', configured: false });
    return false;
  }
  set({ engineStatus: 'starting', configured: true, errorMessage: null });
  const { provider, model, baseUrl, protocol, endpointPath } = route;
  const started = { provider, model, baseUrl, protocol, endpointPath };
  const failure = await requestStart({ ...started, apiKey });
  if (failure !== undefined) {
    set({ engineStatus: 'error', errorMessage: failure });
    return false;
  }
  set({
    engineStatus: 'running',
    connectionState: 'connected',
    _engineConfigVersion: version,
  });
  initListener();
  initCommandApprovalListener();
  initAppHealthListener(sendKivoAgentFeedback);
  await pullStatus();
  await refreshContextMeta();
  rememberRoute(started, apiKey);
  return true;
}

/** Nobody waits for it. The official relay's key is a token that would be stale when it comes back. */
function rememberRoute(route: EngineRouteConfig, apiKey: string): void {
  if (isOfficialChannelBaseUrl(route.baseUrl)) return;
  const fields = {
    ...route,
    connectionMode: readPreference('kivoagent-connection-mode') ?? '',
    configMode: readPreference('kivoagent-config-mode') ?? '',
    providerLabel: readPreference('kivoagent-provider-label') || route.provider,
  };
  void upsertSavedConfig(fields, apiKey);
}

export async function refreshContextMeta(): Promise<void> {
  const contextMeta = await desktopAPI()
    ?.kivoagentGetRuntimeMetadata?.()
    .catch(() => null);
  set({ contextMeta: contextMeta ?? null });
}

export function routeMatchesEnvConfig(
  route: EngineRouteConfig,
  environment: PublicEnvModelConfig | undefined,
): boolean {
  const bare = (address = '') => address.replace(/\/+$/, '');
  return (
    environment?.hasApiKey === true &&
    environment.provider === route.provider &&
    environment.model === route.model &&
    bare(environment.baseUrl) === bare(route.baseUrl) &&
    (environment.protocol ?? '') === (route.protocol ?? '') &&
    bare(environment.endpointPath) === bare(route.endpointPath)
  );
}

/** The reason of a failure, or nothing. */
async function requestStart(
  config: EngineRouteConfig & { apiKey: string },
): Promise<string | undefined> {
  try {
    const answer = await desktopAPI()?.kivoagentStart?.(config);
    if (!answer) return 'The engine is not available outside the desktop.';
    return answer.ok ? undefined : answer.error;
  } catch (error) {
    return messageOf(error);
  }
}

async function readEnvironmentRoute(): Promise<PublicEnvModelConfig | undefined> {
  const environment = await desktopAPI()
    ?.kivoagentGetEnvModelConfig?.()
    .catch(() => null);
  return environment ?? undefined;
}

async function pullStatus(): Promise<void> {
  const status = await desktopAPI()
    ?.kivoagentGetStatus?.()
    .catch(() => null);
  if (status) mirrorEngineStatus(status);
}
