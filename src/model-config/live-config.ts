// Snapshots the live route before a change and restores it when the change fails.
// Keys are restored first, so that the new key is never sent to the old URL.
import type { DesktopApi } from '../../contracts/ipc/desktop-api.ts';
import type { StartConfig } from '../../contracts/ipc/engine.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { desktopAPI } from '../desktop-api.ts';
import { CANONICAL_LS_KEYS, type RouteKey } from '../store/ui/route-values.ts';
import { sanitizeErrorFields, sanitizeFailureDetail } from './redaction.ts';
import { withLiveRoute } from './route-keys.ts';
import { safeEncryptStoreChecked } from './safe-storage.ts';
import type { SavedModelConfig } from './saved-config-list.ts';

export type KivoAgentRuntimeApi = Pick<
  DesktopApi,
  'safeEncryptStore' | 'safeDecryptLoad' | 'kivoagentSetConfig' | 'kivoagentAbort'
>;
export const getKivoAgentRuntimeApi = (): KivoAgentRuntimeApi | undefined => desktopAPI();

/** The two slots that hold the live route's key: for the engine, and for the tool that makes apps. */
const liveSlots = { kivoagent: 'kivoagent', createCli: 'create-cli' } as const;
type LiveSlot = keyof typeof liveSlots;

interface SafeStringRead {
  readable: boolean;
  value: string;
  hasValue: boolean;
}

export type LiveRouteValues = Record<RouteKey, string | null>;

export interface LiveConfigSnapshot {
  localStorage: LiveRouteValues;
  kivoagentApiKey: SafeStringRead;
  createCliApiKey: SafeStringRead;
  bridgeConfigured: boolean;
}

interface RestoreStepResult {
  ok: boolean;
  skipped?: true;
  error?: string;
  details?: Record<string, RestoreStepResult>;
}

export interface RestoreLiveConfigResult {
  localStorage: RestoreStepResult;
  safeKeys: RestoreStepResult;
  mainProcess: RestoreStepResult;
  bridgeConfigured: RestoreStepResult;
}

const skippedStep: RestoreStepResult = { ok: true, skipped: true };

export async function snapshotLiveConfig(
  api: KivoAgentRuntimeApi | undefined,
  bridgeConfigured: boolean,
): Promise<LiveConfigSnapshot> {
  const stored = CANONICAL_LS_KEYS.map((key) => [key, localStorage.getItem(key)]);
  return {
    localStorage: Object.fromEntries(stored),
    kivoagentApiKey: await readSafeStringSnapshot(api, liveSlots.kivoagent),
    createCliApiKey: await readSafeStringSnapshot(api, liveSlots.createCli),
    bridgeConfigured,
  };
}

async function readSafeStringSnapshot(
  api: KivoAgentRuntimeApi | undefined,
  scope: string,
): Promise<SafeStringRead> {
  const unreadable = { readable: false, value: '', hasValue: false };
  if (!api?.safeDecryptLoad) return unreadable;
  try {
    const value = readSafeStringValue(await api.safeDecryptLoad(scope, 'api-key'));
    return value === undefined ? unreadable : { readable: true, value, hasValue: value !== '' };
  } catch {
    return unreadable;
  }
}

/** Undefined when the reply says that the slot can't be read. */
function readSafeStringValue(answer: unknown): string | undefined {
  if (answer === null || answer === undefined) return '';
  if (typeof answer === 'string') return answer;
  if (typeof answer !== 'object' || !('ok' in answer || 'value' in answer)) return undefined;
  if ('ok' in answer && answer.ok === false) return undefined;
  return 'value' in answer && typeof answer.value === 'string' ? answer.value : '';
}

/** The caller restores `bridgeConfigured` and fills in that part of the result. */
export async function restoreLiveConfigBestEffort(
  snapshot: LiveConfigSnapshot,
  api: KivoAgentRuntimeApi | undefined,
): Promise<RestoreLiveConfigResult> {
  const { safeKeys, localStorage } = await withLiveRoute('exclusive', async () => {
    const keys = await restoreSafeKeySnapshot(snapshot, api);
    return { safeKeys: keys, localStorage: keys.ok ? restoreRoute(snapshot) : skippedRoute };
  });
  const mainProcess = await restoreMainProcess(snapshot, api, safeKeys.ok && localStorage.ok);
  return { localStorage, safeKeys, mainProcess, bridgeConfigured: { ok: false } };
}

const skippedRoute: RestoreStepResult = {
  ok: false,
  skipped: true,
  error: 'Skipped route restore because safe-key restore failed',
};

const restoreRoute = (snapshot: LiveConfigSnapshot) =>
  attempt('localStorage', () => writeLiveRoute(snapshot.localStorage));

async function restoreSafeKeySnapshot(
  snapshot: LiveConfigSnapshot,
  api: KivoAgentRuntimeApi | undefined,
): Promise<RestoreStepResult> {
  if (!api?.safeEncryptStore) return skippedStep;
  const kivoagent = await restoreSafeKeySlot(api, 'kivoagent', snapshot.kivoagentApiKey);
  const createCli = await restoreSafeKeySlot(api, 'createCli', snapshot.createCliApiKey);
  const details = { kivoagent, createCli };
  const failed = [kivoagent, createCli].find(({ ok }) => !ok);
  if (!failed) return { ok: true, details };
  return { ok: false, error: failed.error || 'secure storage restore failed', details };
}

/** A slot that was empty is emptied again, or the new key would be paired with the old URL. */
async function restoreSafeKeySlot(
  api: KivoAgentRuntimeApi,
  slot: LiveSlot,
  { readable, value }: SafeStringRead,
): Promise<RestoreStepResult> {
  if (!readable) return skippedStep;
  return attemptAsync('safe keys', () =>
    safeEncryptStoreChecked(api, liveSlots[slot], 'api-key', value),
  );
}

async function restoreMainProcess(
  { localStorage: route, kivoagentApiKey }: LiveConfigSnapshot,
  api: KivoAgentRuntimeApi | undefined,
  isRouteBack: boolean,
): Promise<RestoreStepResult> {
  const setConfig = api?.kivoagentSetConfig;
  if (!route['kivoagent-provider'] || !route['kivoagent-model'] || !setConfig) return skippedStep;
  if (!isRouteBack) {
    const error = 'Skipped main process restore because safe-key or localStorage restore failed';
    return { ok: false, skipped: true, error };
  }
  const patch = engineRouteOfLive(route);
  if (kivoagentApiKey.readable) patch.apiKey = kivoagentApiKey.value;
  return attemptAsync('main process config', () => setConfig(patch));
}

type OptionalRouteField = 'baseUrl' | 'protocol' | 'endpointPath';

/** Omits empty fields. */
export function engineRouteOf(
  route: { provider: string; model: string } & Partial<
    Record<OptionalRouteField, string | null | undefined>
  >,
): Partial<StartConfig> {
  const { provider, model, baseUrl, protocol, endpointPath } = route;
  return {
    provider,
    model,
    ...(baseUrl && { baseUrl }),
    ...(protocol && { protocol }),
    ...(endpointPath && { endpointPath }),
  };
}

export const engineRouteOfLive = (route: LiveRouteValues): Partial<StartConfig> =>
  engineRouteOf({
    provider: route['kivoagent-provider'] ?? '',
    model: route['kivoagent-model'] ?? '',
    baseUrl: route['kivoagent-base-url'],
    protocol: route['kivoagent-protocol'],
    endpointPath: route['kivoagent-endpoint-path'],
  });

export const noRoute = Object.fromEntries(
  CANONICAL_LS_KEYS.map((key) => [key, null]),
) as LiveRouteValues;

/** Null removes a key. */
export function writeLiveRoute(values: LiveRouteValues): void {
  for (const key of CANONICAL_LS_KEYS) {
    const value = values[key];
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  }
}

/** Writes the engine's slot first, and throws when a write is rejected. */
export async function writeLiveApiKey(
  api: KivoAgentRuntimeApi | undefined,
  apiKey: string,
  isWanted: Record<LiveSlot, boolean> = { kivoagent: true, createCli: true },
): Promise<void> {
  for (const slot of ['kivoagent', 'createCli'] as const) {
    if (isWanted[slot]) await safeEncryptStoreChecked(api, liveSlots[slot], 'api-key', apiKey);
  }
}

export const SWITCH_LAST_FAILURE_KEY = 'kivoagent-saved-config-switch-last-failure';

/** For diagnostics only. Never throws, so that it can't mask the switch's own error. */
export function recordSavedConfigSwitchFailure(
  entry: Pick<SavedModelConfig, 'id' | 'provider' | 'model'>,
  failure: unknown,
  { localStorage: route, kivoagentApiKey, createCliApiKey }: LiveConfigSnapshot,
  restoreResult: RestoreLiveConfigResult,
): void {
  const error = sanitizeFailureDetail(messageOf(failure));
  console.warn('[model-config] saved-config switch failed; restoring previous config:', error);
  const record = {
    failedAt: new Date().toISOString(),
    entryId: entry.id,
    provider: entry.provider,
    model: entry.model,
    error,
    restoreAttempted: true,
    restoreResult,
    previous: {
      provider: route['kivoagent-provider'],
      model: route['kivoagent-model'],
      safeKeysReadable: {
        kivoagent: kivoagentApiKey.readable,
        createCli: createCliApiKey.readable,
      },
    },
  };
  try {
    localStorage.setItem(SWITCH_LAST_FAILURE_KEY, JSON.stringify(sanitizeErrorFields(record)));
  } catch {
    // The storage is full; the warning above stays.
  }
}

function attempt(what: string, work: () => void): RestoreStepResult {
  try {
    work();
    return { ok: true };
  } catch (error) {
    return failedStep(what, error);
  }
}

async function attemptAsync(
  what: string,
  work: () => Promise<unknown>,
): Promise<RestoreStepResult> {
  try {
    await work();
    return { ok: true };
  } catch (error) {
    return failedStep(what, error);
  }
}

function failedStep(what: string, failure: unknown): RestoreStepResult {
  const error = sanitizeFailureDetail(messageOf(failure));
  console.warn(`[model-config] restore ${what} after saved-config switch failed:`, error);
  return { ok: false, error };
}
