// The live model route: its values in local storage, and its API key in the main process.
import type { StartConfig } from '../../contracts/ipc/engine.ts';
import { desktopAPI } from '../desktop-api.ts';
import { type RouteKey, readRouteValue } from '../store/ui/route-values.ts';
import { unwrapDecrypted } from './safe-storage.ts';

export type EngineRouteConfig = Omit<StartConfig, 'apiKey'>;

/** Undefined when no provider or model is stored. */
export function readLiveRoute(): EngineRouteConfig | undefined {
  const read = (key: RouteKey) => readRouteValue(key) || undefined;
  const provider = read('kivoagent-provider');
  const model = read('kivoagent-model');
  if (!provider || !model) return undefined;
  return {
    provider,
    model,
    baseUrl: read('kivoagent-base-url'),
    protocol: read('kivoagent-protocol'),
    endpointPath: read('kivoagent-endpoint-path'),
  };
}

/** Empty when there is no key or it can't be read. */
export async function readLiveApiKey(): Promise<string> {
  try {
    return unwrapDecrypted(await desktopAPI()?.safeDecryptLoad?.('kivoagent', 'api-key')) ?? '';
  } catch {
    return '';
  }
}

/**
 * A read/write lock on the live route, shared by all frames of the shell, so that a URL is never
 * paired with another route's key.
 */
export function withLiveRoute<T>(mode: 'exclusive' | 'shared', work: () => Promise<T>): Promise<T> {
  const locks = globalThis.navigator?.locks;
  return locks ? (locks.request('kivoagent-live-route', { mode }, work) as Promise<T>) : work();
}

/** The route and its own key. Without a route there is no key either. */
export const readLiveRouteAndKey = () =>
  withLiveRoute('shared', async () => {
    const route = readLiveRoute();
    return { route, apiKey: route ? await readLiveApiKey() : '' };
  });
