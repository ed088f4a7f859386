import { withoutEndSlashes } from '../../contracts/end-slashes.ts';
import type { PublicEnvModelConfig } from '../../contracts/ipc/engine.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { desktopAPI } from '../desktop-api.ts';
import { isOfficialChannelBaseUrl } from '../official-channel/official-route.ts';
import {
  bumpConfigVersion,
  mirrorEngineStatus,
  useKivoAgentBridge,
} from '../store/bridge-store.ts';
import { readRouteValue } from '../store/ui/route-values.ts';
import { catalogLoaded, getProviders } from './catalog-store.ts';
import { type EngineRouteConfig, readLiveRouteAndKey } from './route-keys.ts';
import { normalizeEngineRouteConfig } from './route-normalization.ts';
import { upsertSavedConfig } from './saved-configs.ts';

const { setState: set, getState: get } = useKivoAgentBridge;

const DISPOSE_RETRY_MS = 100;
const MAX_DISPOSE_ATTEMPTS = 300;

let startsSettled: Promise<unknown> = Promise.resolve();

/** Starts the engine with the stored route, or attaches to it; returns whether it runs. */
export function startEngine(): Promise<boolean> {
  const start = startOnStoredRoute();
  startsSettled = Promise.allSettled([startsSettled, start]);
  return start;
}

async function startOnStoredRoute(): Promise<boolean> {
  const version = get()._configVersion;
  const [{ route: stored, apiKey }, environment] = await Promise.all([
    readLiveRouteAndKey(),
    readEnvironmentRoute(),
    catalogLoaded(),
  ]);
  // Without a key only the environment's route can start, and it is not normalized.
  const route =
    stored && apiKey ? normalizeEngineRouteConfig(stored, getProviders()) : (stored ?? environment);
  if (!route) {
    set({ engineUiState: 'no-config', configured: false });
    return false;
  }
  // The main process adds the environment's key itself; the page never sees it.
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
  await pullStatus();
  await refreshContextMeta();
  rememberRoute(started, apiKey);
  return true;
}

/**
 * For a live route that has been cleared: ends the engine, which still holds its key. The agent then
 * has no model, unless the environment names one.
 */
export async function restartWithoutRoute(): Promise<void> {
  // A start that has read the route before it was cleared would bring its key back.
  await startsSettled;
  await endEngine();
  // It names the ended engine's model.
  set({ contextMeta: null });
  bumpConfigVersion();
  await startEngine();
}

/** The main process refuses while it creates an engine, for example for another frame. */
async function endEngine(): Promise<void> {
  for (let attempt = 1; attempt <= MAX_DISPOSE_ATTEMPTS; attempt++) {
    const answer = await desktopAPI()?.kivoagentDispose?.();
    if (answer?.ok !== false) return;
    await new Promise((resolve) => setTimeout(resolve, DISPOSE_RETRY_MS));
  }
  console.warn('[model-config] the engine could not be ended');
}

/** Starts the engine unless it already runs on the current route. False when it can't start. */
export async function ensureEngine(): Promise<boolean> {
  if (isEngineReady()) return true;
  const { _configVersion, _engineConfigVersion } = get();
  if (_configVersion !== _engineConfigVersion) {
    console.log(
      `[KivoAgent:dispatchRun] config stale (v${_engineConfigVersion} → v${_configVersion}), restarting engine`,
    );
  }
  return startEngine();
}

export function isEngineReady(): boolean {
  const { engineStatus, _configVersion, _engineConfigVersion } = get();
  return engineStatus === 'running' && _configVersion === _engineConfigVersion;
}

/** Saves the route in the background, except the official relay's: its key is a short-lived token. */
function rememberRoute(route: EngineRouteConfig, apiKey: string): void {
  if (isOfficialChannelBaseUrl(route.baseUrl)) return;
  const fields = {
    ...route,
    connectionMode: readRouteValue('kivoagent-connection-mode'),
    configMode: readRouteValue('kivoagent-config-mode'),
    providerLabel: readRouteValue('kivoagent-provider-label') || route.provider,
  };
  void upsertSavedConfig(fields, apiKey);
}

export async function refreshContextMeta(): Promise<void> {
  const contextMeta = await desktopAPI()
    ?.kivoagentGetRuntimeMetadata?.()
    .catch(() => null);
  set({ contextMeta: contextMeta ?? null });
}

function routeMatchesEnvConfig(
  route: EngineRouteConfig,
  environment: PublicEnvModelConfig | undefined,
): boolean {
  return (
    environment?.hasApiKey === true &&
    environment.provider === route.provider &&
    environment.model === route.model &&
    withoutEndSlashes(environment.baseUrl) === withoutEndSlashes(route.baseUrl) &&
    (environment.protocol ?? '') === (route.protocol ?? '') &&
    withoutEndSlashes(environment.endpointPath) === withoutEndSlashes(route.endpointPath)
  );
}

/** Returns the error message, or undefined on success. */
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
