// The history of routes that have worked. The list is one secret, and each key is another.
// Nothing here throws: a failure to read or save the history must not block the user.
import { isRecord } from '../../contracts/records.ts';
import { desktopAPI } from '../desktop-api.ts';
import { safeEncryptStoreChecked, unwrapDecrypted } from './safe-storage.ts';
import {
  computeKeyFingerprint,
  computeRouteId,
  dedupeSavedConfigList,
  isRouteIdentityMatch,
  type SavedModelConfig,
} from './saved-config-list.ts';

export {
  computeKeyFingerprint,
  computeRouteId,
  type SavedModelConfig,
} from './saved-config-list.ts';

export type SavedConfigRouteFields = Pick<
  SavedModelConfig,
  | 'provider'
  | 'model'
  | 'baseUrl'
  | 'protocol'
  | 'endpointPath'
  | 'connectionMode'
  | 'configMode'
  | 'providerLabel'
>;

const SECRET_SCOPE = 'kivoagent';
const LIST_SECRET = 'saved-configs';
const KEY_PRESET_PREFIX = 'api-key-preset-';
const UNKNOWN_KEY_FINGERPRINT_PREFIX = 'missing-key:';
const KEY_FINGERPRINT_HYDRATE_CONCURRENCY = 4;

/** Most recently used first. */
export async function loadSavedConfigs(): Promise<SavedModelConfig[]> {
  const stored = (await readList()) ?? [];
  const entries = await normalize(stored);
  if (!areSavedConfigListsEqual(entries, stored)) {
    // The queued step reads the list again, so that it can't undo a save made meanwhile.
    void serialize(() => changeList((list) => list));
  }
  return entries;
}

export const upsertSavedConfig = (fields: SavedConfigRouteFields, apiKey?: string): Promise<void> =>
  serialize(() => doUpsertSavedConfig(fields, apiKey?.trim() ?? ''));

export const deleteSavedConfig = (id: string): Promise<void> =>
  serialize(() => doDeleteSavedConfig(id));

/** Whether they are the same route with different keys. */
export function differOnlyInKey(one: SavedModelConfig, other: SavedModelConfig): boolean {
  const keyFingerprint = '';
  return (
    one.keyFingerprint !== other.keyFingerprint &&
    isRouteIdentityMatch({ ...one, keyFingerprint }, { ...other, keyFingerprint })
  );
}

export const renameSavedConfig = (id: string, label: string): Promise<void> =>
  serialize(() => doRenameSavedConfig(id, label));

/** Empty when there is none or it can't be read. */
export async function getSavedConfigApiKey(id: string): Promise<string> {
  const slot = await readPresetKeySlot(id);
  return slot.kind === 'ok' ? slot.value : '';
}

async function doUpsertSavedConfig(fields: SavedConfigRouteFields, apiKey: string): Promise<void> {
  const keyFingerprint = computeKeyFingerprint(apiKey);
  const id = computeRouteId({ ...fields, keyFingerprint });
  let replaced: SavedModelConfig | undefined;
  const isRead = await changeList((list) => {
    const identity = { ...fields, keyFingerprint };
    replaced = list.find((entry) => entry.id === id || isRouteIdentityMatch(entry, identity));
    const entry = entryOf(fields, id, keyFingerprint, replaced);
    return replaced ? list.map((old) => (old === replaced ? entry : old)) : [...list, entry];
  });
  if (!isRead || !apiKey) return;
  try {
    await writePresetKey(id, apiKey);
    if (replaced && replaced.id !== id) await writePresetKey(replaced.id, '');
  } catch (error) {
    console.warn('[model-config] save preset key failed:', error);
  }
}

function entryOf(
  fields: SavedConfigRouteFields,
  id: string,
  keyFingerprint: string,
  replaced: SavedModelConfig | undefined,
): SavedModelConfig {
  const { provider, model, baseUrl, protocol, endpointPath } = fields;
  const { connectionMode, providerLabel } = fields;
  // Merely opening the connection tab stores its mode, although the route is still a direct one.
  const isStaleTabMode = connectionMode === 'direct' && fields.configMode === 'connection';
  const configMode = isStaleTabMode ? 'official' : fields.configMode;
  const now = Date.now();
  return {
    id,
    label: replaced?.label || `${providerLabel} · ${model}`,
    provider,
    model,
    baseUrl,
    protocol,
    endpointPath,
    connectionMode,
    configMode,
    providerLabel,
    hasKey: keyFingerprint !== computeKeyFingerprint(''),
    keyFingerprint,
    createdAt: replaced?.createdAt || now,
    lastUsedAt: now,
  };
}

async function doDeleteSavedConfig(id: string): Promise<void> {
  const stored = await readList();
  if (!stored) return;
  const list = await hydrateKeyFingerprints(stored);
  const target = list.find((entry) => entry.id === id);
  const isGone = (entry: SavedModelConfig) =>
    entry.id === id || (target !== undefined && isRouteIdentityMatch(entry, target));
  await writeList(list.filter((entry) => !isGone(entry)));
  for (const gone of new Set([id, ...list.filter(isGone).map((entry) => entry.id)])) {
    await writePresetKey(gone, '').catch((error) =>
      console.warn('[model-config] delete preset key failed:', error),
    );
  }
}

async function doRenameSavedConfig(id: string, label: string): Promise<void> {
  const list = await readList();
  const target = list?.find((entry) => entry.id === id);
  if (!list || !target) return;
  await writeList(list.map((entry) => (entry === target ? { ...entry, label } : entry)));
}

let last: Promise<unknown> = Promise.resolve();

/** Resolves when all changes queued so far are done. */
export const savedConfigsSettled = (): Promise<unknown> => last;

/** Runs changes one at a time; a failed one doesn't stop the next. */
function serialize(step: () => Promise<unknown>): Promise<void> {
  const turn = last.then(step).then(
    () => {},
    (error) => console.warn('[model-config] save saved-configs failed:', error),
  );
  last = turn;
  return turn;
}

/** False when the list can't be read: writing then would lose the history. */
async function changeList(
  change: (list: SavedModelConfig[]) => SavedModelConfig[],
): Promise<boolean> {
  const stored = await readList();
  if (!stored) return false;
  await writeList(change(await normalize(stored)));
  return true;
}

const normalize = async (list: readonly SavedModelConfig[]) =>
  dedupeSavedConfigList(await hydrateKeyFingerprints(list));

const areSavedConfigListsEqual = (
  one: readonly SavedModelConfig[],
  other: readonly SavedModelConfig[],
) => JSON.stringify(one) === JSON.stringify(other);

/** Undefined when the secret can't be read; empty when it is missing or corrupt. */
async function readList(): Promise<SavedModelConfig[] | undefined> {
  const load = desktopAPI()?.safeDecryptLoad;
  if (!load) return [];
  let text: string | undefined;
  try {
    const answer = await load(SECRET_SCOPE, LIST_SECRET);
    if (answer?.ok === false) throw new Error(answer.error);
    text = unwrapDecrypted(answer);
  } catch (error) {
    console.warn('[model-config] load saved-configs failed:', error);
    return undefined;
  }
  try {
    const list: unknown = JSON.parse(text || '[]');
    return Array.isArray(list) ? (list.filter(isRecord) as unknown as SavedModelConfig[]) : [];
  } catch (error) {
    console.warn('[model-config] load saved-configs failed:', error);
    return [];
  }
}

async function writeList(list: readonly SavedModelConfig[]): Promise<void> {
  await writeSecret(LIST_SECRET, JSON.stringify(list)).catch((error) =>
    console.warn('[model-config] save saved-configs failed:', error),
  );
}

/** Entries of earlier versions lack the fingerprint; it is needed to detect duplicates. */
function hydrateKeyFingerprints(list: readonly SavedModelConfig[]): Promise<SavedModelConfig[]> {
  return mapWithConcurrency(list, KEY_FINGERPRINT_HYDRATE_CONCURRENCY, async (entry) => {
    if (entry.keyFingerprint || !entry.hasKey) return entry;
    const slot = await readPresetKeySlot(entry.id);
    const keyFingerprint =
      slot.kind === 'ok' && slot.value
        ? computeKeyFingerprint(slot.value)
        : syntheticKeyFingerprint(entry.id, slot.kind);
    return { ...entry, keyFingerprint };
  });
}

/** Includes the id, so that such an entry equals no other. */
const syntheticKeyFingerprint = (id: string, kind: PresetKeySlot['kind']) =>
  (kind === 'error' ? 'unreadable-key:' : UNKNOWN_KEY_FINGERPRINT_PREFIX) + id;

async function mapWithConcurrency<T, R>(
  items: readonly T[],
  limit: number,
  mapper: (item: T) => Promise<R>,
): Promise<R[]> {
  const results: R[] = [];
  const queue = items.entries();
  const work = async () => {
    for (const [index, item] of queue) results[index] = await mapper(item);
  };
  await Promise.all(Array.from({ length: Math.min(limit, items.length) }, work));
  return results;
}

type PresetKeySlot = { kind: 'ok'; value: string } | { kind: 'missing' | 'error' };

async function readPresetKeySlot(id: string): Promise<PresetKeySlot> {
  try {
    const answer = await desktopAPI()?.safeDecryptLoad?.(SECRET_SCOPE, KEY_PRESET_PREFIX + id);
    const value = unwrapDecrypted(answer);
    return value === undefined ? { kind: 'missing' } : { kind: 'ok', value };
  } catch (error) {
    console.warn('[model-config] load preset key failed:', error);
    return { kind: 'error' };
  }
}

const writePresetKey = (id: string, value: string) => writeSecret(KEY_PRESET_PREFIX + id, value);

const writeSecret = (key: string, value: string) =>
  safeEncryptStoreChecked(desktopAPI(), SECRET_SCOPE, key, value);
