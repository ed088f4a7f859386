// The key-value storage of apps: entries of the shell's storage, with JSON text as values.
import { findTrialCopy } from '../app-home/trial-copies.ts';
import {
  APP_ENTRY_PREFIX,
  getShellStorage,
  type ShellStorageDatabase,
} from '../core/shell-storage.ts';

/** For each app. */
export const MAX_APP_STORAGE_CHARS = 4_000_000;
const SQLITE_FULL = 13;

export type WriteOutcome = 'saved' | 'storage-full' | 'disk-full';

/** A running total for each app, so that a write needn't measure every entry. */
const usedChars = new Map<string, number>();

/** A colon in an id would let it name the entries of another app. */
const prefixOf = (appId: string) => `${APP_ENTRY_PREFIX}${appId.replaceAll(':', '_')}:kv:`;

/** Waits until the values of earlier versions are there: an app could overwrite what it misses. */
async function openStorage() {
  const storage = getShellStorage();
  await storage.whenComplete;
  return storage;
}

/** Null if there is no such entry, or if it isn't JSON. */
export async function getAppValue(appId: string, key: string): Promise<unknown> {
  const copy = findTrialCopy(appId);
  const text = copy ? copy.values.get(key) : (await openStorage()).read(prefixOf(appId) + key);
  return parseValue(text ?? null) ?? null;
}

export async function setAppValue(
  appId: string,
  key: string,
  value: unknown,
): Promise<WriteOutcome> {
  const text = JSON.stringify(value ?? null);
  const copy = findTrialCopy(appId);
  if (copy) {
    if (text.length > MAX_APP_STORAGE_CHARS) return 'storage-full';
    copy.values.set(key, text);
    return 'saved';
  }
  return writeEntry(await openStorage(), prefixOf(appId), key, text);
}

/** On a full disk, not even a removal can be stored. */
export async function removeAppValue(appId: string, key: string): Promise<WriteOutcome> {
  const copy = findTrialCopy(appId);
  if (!copy) return writeEntry(await openStorage(), prefixOf(appId), key, null);
  copy.values.delete(key);
  return 'saved';
}

function writeEntry(
  storage: ShellStorageDatabase,
  prefix: string,
  key: string,
  text: string | null,
): WriteOutcome {
  const name = prefix + key;
  const sizeOf = (value: string | null) => (value === null ? 0 : name.length + value.length);
  const growth = sizeOf(text) - sizeOf(storage.read(name));
  const used = (usedChars.get(prefix) ?? storage.measure(prefix)) + growth;
  // An app that exceeds the limit already can still make room.
  if (growth > 0 && used > MAX_APP_STORAGE_CHARS) return 'storage-full';
  try {
    storage.write(name, text);
  } catch (error) {
    if ((error as { errcode?: number }).errcode !== SQLITE_FULL) throw error;
    return 'disk-full';
  }
  usedChars.set(prefix, used);
  return 'saved';
}

/** Keys and their JSON text, sorted by key. */
export async function listAppEntries(
  appId: string,
  { keyPrefix = '', maxEntries = Number.MAX_SAFE_INTEGER, maxChars = MAX_APP_STORAGE_CHARS } = {},
): Promise<{ key: string; value: string }[]> {
  const copy = findTrialCopy(appId);
  if (copy) {
    return [...copy.values]
      .filter(([key]) => key.startsWith(keyPrefix))
      .slice(0, maxEntries)
      .map(([key, value]) => ({ key, value: value.slice(0, maxChars) }));
  }
  const prefix = prefixOf(appId);
  const entries = (await openStorage()).list(prefix + keyPrefix, { maxEntries, maxChars });
  return entries.map(({ key, value }) => ({ key: key.slice(prefix.length), value }));
}

/** All of an app's values; entries that aren't JSON are left out. */
export async function readAppStorage(appId: string): Promise<Record<string, unknown>> {
  const entries = await listAppEntries(appId);
  const parsed = entries.map(({ key, value }) => [key, parseValue(value)]);
  return Object.fromEntries(parsed.filter(([, value]) => value !== undefined));
}

/** Sends an app's values to its page. */
export async function sendAppStorage(
  appId: string,
  page: { isThere(): boolean; send(channel: string, values: object): unknown },
): Promise<void> {
  const values = await readAppStorage(appId);
  if (page.isThere()) page.send('kivo:storage-init', values);
}

function parseValue(text: string | null): unknown {
  try {
    return JSON.parse(text ?? '');
  } catch {
    return undefined;
  }
}
