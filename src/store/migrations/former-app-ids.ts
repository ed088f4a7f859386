// The main process renames the containers of apps whose ids carry the former brand. This derives the
// same ids for the shell's storage.
import { brandRename } from '../../../contracts/brand-rename.ts';
import { isRecord, ownValue } from '../../../contracts/records.ts';
import { runOnce, setIfAbsent } from './former-keys.ts';

/** Returns a value of an unexpected shape as it is. */
type Transform = (value: unknown) => unknown;

const id: Transform = (value) => (typeof value === 'string' ? brandRename(value) : value);

const each =
  (transform: Transform): Transform =>
  (value) =>
    Array.isArray(value) ? value.map(transform) : value;

const field =
  (name: string, transform: Transform): Transform =>
  (value) =>
    isRecord(value) && name in value ? { ...value, [name]: transform(value[name]) } : value;

/** When two keys map to one id, the first wins. */
const keyedById: Transform = (value) => {
  if (!isRecord(value)) return value;
  const entries = new Map<string, unknown>();
  for (const [key, entry] of Object.entries(value)) {
    if (!entries.has(brandRename(key))) entries.set(brandRename(key), entry);
  }
  return Object.fromEntries(entries);
};

const jsonKeys: Record<string, Transform> = {
  'kivostrell-app-order': each(id),
  'kivostrell-installed-apps': each(field('package', field('manifest', field('id', id)))),
  'kivostrell-app-groups-v1': field('appGroupMap', keyedById),
  'kivostrell-deleted-apps-v1': keyedById,
  'kivo-sdk-active-create-session-v1': field('appId', id),
  'kivostrell-pending-apps': each(field('app_id', id)),
};

const aliasPrefix = 'kivostrell_sdk_transcript_alias:';
const perAppPrefixes = [
  'kivostrell_sdk_transcript:',
  'kivostrell:ignored-incoming-branches:',
  // What the app itself has saved. Its files were renamed alike, so its own part of the key follows.
  'kivo-app:',
];

export function migrateAppIdLocalStorage(): void {
  runOnce('kivo.appid.migrated', (key, value) => {
    const currentKey = brandRename(key);
    const remapped = remap(currentKey, value);
    if (remapped === undefined) return;
    if (key !== currentKey) {
      setIfAbsent(currentKey, remapped);
    } else if (remapped !== value) localStorage.setItem(key, remapped);
  });
}

/** Undefined for a key that has nothing to do with app ids. */
function remap(key: string, text: string): string | undefined {
  if (key.startsWith(aliasPrefix)) return brandRename(text);
  if (perAppPrefixes.some((prefix) => key.startsWith(prefix))) return text;
  const transform = ownValue(jsonKeys, key);
  if (!transform) return undefined;
  try {
    const value: unknown = JSON.parse(text);
    const remapped = JSON.stringify(transform(value));
    return remapped === JSON.stringify(value) ? text : remapped;
  } catch {
    return text;
  }
}
