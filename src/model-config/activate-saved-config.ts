// Switches the live route to a saved one, as one transaction: afterwards the engine runs on the
// new route, or the old one has been restored.
import { messageOf } from '../../contracts/message-of.ts';
import { bumpConfigVersion, setConfigured, useKivoAgentBridge } from '../store/bridge-store.ts';
import { startEngine } from './engine-start.ts';
import {
  engineRouteOf,
  getKivoAgentRuntimeApi,
  type KivoAgentRuntimeApi,
  type LiveConfigSnapshot,
  type RestoreLiveConfigResult,
  recordSavedConfigSwitchFailure,
  restoreLiveConfigBestEffort,
  snapshotLiveConfig,
  writeLiveApiKey,
  writeLiveRoute,
} from './live-config.ts';
import { sanitizeErrorForThrow } from './redaction.ts';
import { withLiveRoute } from './route-keys.ts';
import { getSavedConfigApiKey, type SavedModelConfig } from './saved-configs.ts';

export interface SavedFormValues {
  connectionMode: 'direct' | 'proxy';
  configMode: string;
  selectedLabel: string;
  provider: string;
  model: string;
  /** These three are empty when the route has none. */
  baseUrl: string;
  protocol: string;
  endpointPath: string;
  /** Held in memory only. */
  apiKey: string;
}

interface ActivateSavedConfigResult {
  engineStarted: true;
}

export function buildFormValuesFromSaved(entry: SavedModelConfig, apiKey = ''): SavedFormValues {
  const isProxy = entry.connectionMode === 'proxy' || entry.configMode === 'connection';
  return {
    connectionMode: isProxy ? 'proxy' : 'direct',
    configMode: entry.configMode || (isProxy ? 'connection' : 'official'),
    selectedLabel: entry.providerLabel || entry.provider,
    provider: entry.provider,
    model: entry.model,
    baseUrl: entry.baseUrl ?? '',
    protocol: entry.protocol ?? '',
    endpointPath: entry.endpointPath ?? '',
    apiKey,
  };
}

export const SAVED_KEY_MISSING = 'Saved API key is missing';
export const ENGINE_NOT_STARTED = 'KivoAgent engine did not start';

/** Throws a redacted error that is safe to show. Never start a second switch while one is running. */
export async function activateSavedConfig(
  entry: SavedModelConfig,
): Promise<ActivateSavedConfigResult> {
  const api = getKivoAgentRuntimeApi();
  const apiKey = entry.hasKey ? await getSavedConfigApiKey(entry.id) : '';
  if (entry.hasKey && !apiKey) throw new Error(SAVED_KEY_MISSING);
  if (entry.hasKey && !api?.safeEncryptStore) throw new Error('Secure storage is unavailable');
  const values = buildFormValuesFromSaved(entry, apiKey);
  const snapshot = await snapshotLiveConfig(api, useKivoAgentBridge.getState().configured);
  const isReadable = snapshot.kivoagentApiKey.readable && snapshot.createCliApiKey.readable;
  // Never overwrite a key that could not be restored.
  if (entry.hasKey && !isReadable) throw new Error('Current API key could not be snapshotted');

  try {
    await withLiveRoute('exclusive', async () => {
      await writeLiveApiKeyOf(values, snapshot, api);
      writeCanonicalLocalStorage(values);
    });
    await handToEngine(values, api);
    await startOnNewRoute();
    setConfigured(true);
    return { engineStarted: true };
  } catch (failure) {
    const restored = await restoreLiveConfigBestEffort(snapshot, api);
    restored.bridgeConfigured = restoreBridgeConfiguredAfterRollback(snapshot, restored);
    recordSavedConfigSwitchFailure(entry, failure, snapshot, restored);
    throw sanitizeErrorForThrow(failure);
  }
}

/** A route without a key empties the slots too: the old key must not go to the new host. */
async function writeLiveApiKeyOf(
  { apiKey }: SavedFormValues,
  snapshot: LiveConfigSnapshot,
  api: KivoAgentRuntimeApi | undefined,
): Promise<void> {
  if (apiKey) return writeLiveApiKey(api, apiKey);
  const { kivoagentApiKey, createCliApiKey } = snapshot;
  await writeLiveApiKey(api, '', {
    kivoagent: kivoagentApiKey.readable,
    createCli: createCliApiKey.readable,
  });
}

export function writeCanonicalLocalStorage(values: Omit<SavedFormValues, 'apiKey'>): void {
  writeLiveRoute({
    'kivoagent-provider-label': values.selectedLabel,
    'kivoagent-config-mode': values.configMode,
    'kivoagent-connection-mode': values.connectionMode,
    'kivoagent-provider': values.provider,
    'kivoagent-model': values.model,
    'kivoagent-base-url': values.baseUrl || null,
    'kivoagent-protocol': values.protocol || null,
    'kivoagent-endpoint-path': values.endpointPath || null,
  });
}

async function handToEngine(
  values: SavedFormValues,
  api: KivoAgentRuntimeApi | undefined,
): Promise<void> {
  const answer = await api?.kivoagentSetConfig?.({
    ...engineRouteOf(values),
    apiKey: values.apiKey,
  });
  // Without an engine there is nothing to change; the start that follows creates one.
  if (answer?.ok !== false || answer.error === 'Engine not started') return;
  throw new Error(answer.error || 'kivoagentSetConfig rejected saved config');
}

async function startOnNewRoute(): Promise<void> {
  bumpConfigVersion();
  if (!(await startEngine())) throw new Error(ENGINE_NOT_STARTED);
}

function restoreBridgeConfiguredAfterRollback(
  { bridgeConfigured }: LiveConfigSnapshot,
  { mainProcess }: RestoreLiveConfigResult,
): RestoreLiveConfigResult['bridgeConfigured'] {
  try {
    setConfigured(mainProcess.ok && bridgeConfigured);
    return { ok: true };
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}
