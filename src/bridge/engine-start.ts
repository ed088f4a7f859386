import type { PublicEnvModelConfig } from '../../contracts/ipc/engine.ts';
import { desktopAPI } from '../desktop-api.ts';
import {
  type EngineRouteConfig,
  readLiveApiKey,
  readLiveRoute,
} from '../model-config/route-keys.ts';
import { useKivoAgentBridge } from './bridge-store.ts';
import { initListener, mirrorEngineStatus } from './event-listener.ts';

const { setState: set, getState: get } = useKivoAgentBridge;

/** Starts the engine with the stored route, or attaches to it; true when it runs. */
export async function startEngine(): Promise<boolean> {
  const version = get()._configVersion;
  const [apiKey, environment] = await Promise.all([readLiveApiKey(), readEnvironmentRoute()]);
  const route = readLiveRoute() ?? environment;
  if (!route) {
    set({ engineUiState: 'no-config', configured: false });
    return false;
  }
  // The main process adds the environment's key by itself; it never comes here.
  if (!apiKey && !routeMatchesEnvConfig(route, environment)) {
    set({ engineUiState: 'no-apikey' });
    return false;
  }
  set({ engineStatus: 'starting', errorMessage: null });
  const { provider, model, baseUrl, protocol, endpointPath } = route;
  const failure = await requestStart({
    provider,
    apiKey,
    model,
    baseUrl,
    protocol,
    endpointPath,
  });
  if (failure !== undefined) {
    set({ engineStatus: 'error', errorMessage: failure });
    return false;
  }
  set({ engineStatus: 'running', configured: true, _engineConfigVersion: version });
  initListener();
  await pullStatus();
  await refreshContextMeta();
  return true;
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
    return error instanceof Error ? error.message : String(error);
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
