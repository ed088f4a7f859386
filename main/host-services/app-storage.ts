// The key-value storage of apps: entries of the shell page's local storage, with JSON text as values.
// Ids, keys and values reach the scripts only as JSON literals, or an app could control the shell.
import { callSource } from '@kivostrell/desktop-runtime';
import { messageOf } from '../../contracts/message-of.ts';
import { findTrialCopy } from '../app-home/trial-copies.ts';
import { hasRoomFor } from '../core/disk-space.ts';
import { execInShellInOrder } from './shell-script.ts';

const STORAGE_PREFIX = 'kivo-app:';
/** Of about five million that the browser allows: the rest stays free for the shell's own state. */
const MAX_APP_STORAGE_CHARS = 4_000_000;
const RETRY_MS = 5000;

/** Settles with the latest check of the disk. Later calls wait for it, so that they keep their order. */
let latestCheck: Promise<unknown> = Promise.resolve();

async function execInTurn<T>(script: string): Promise<T> {
  await latestCheck;
  return execInShellInOrder(script);
}

/** A colon in an id would let it name the entries of another app. */
const prefixOf = (appId: string) => `${STORAGE_PREFIX}${appId.replaceAll(':', '_')}:kv:`;

/** Null if there is no such entry, or if it isn't JSON. */
export async function getAppValue(appId: string, key: string): Promise<unknown> {
  const copy = findTrialCopy(appId);
  if (copy) return parseValue(copy.values.get(key) ?? null) ?? null;
  const script = callSource((name) => localStorage.getItem(name), prefixOf(appId) + key);
  return parseValue(await execInTurn<string | null>(script)) ?? null;
}

export async function setAppValue(
  appId: string,
  key: string,
  value: unknown,
): Promise<'saved' | 'storage-full' | 'disk-full'> {
  const [name, text] = [prefixOf(appId) + key, JSON.stringify(value ?? null)];
  if (text.length > MAX_APP_STORAGE_CHARS) return 'storage-full';
  const copy = findTrialCopy(appId);
  if (copy) return copy.values.set(key, text) && 'saved';
  // The browser writes later, and tells nobody when that fails.
  const check = Promise.all([hasRoomFor(2 * text.length), latestCheck]);
  latestCheck = check.catch(() => {});
  const script = callSource(writeEntry, name, text, STORAGE_PREFIX, MAX_APP_STORAGE_CHARS);
  const [hasRoom] = await check;
  if (!hasRoom) return 'disk-full';
  return (await execInShellInOrder<boolean>(script)) ? 'saved' : 'storage-full';
}

export async function removeAppValue(appId: string, key: string): Promise<void> {
  const copy = findTrialCopy(appId);
  if (copy) return void copy.values.delete(key);
  return execInTurn(callSource((name) => localStorage.removeItem(name), prefixOf(appId) + key));
}

/** Keys and their JSON text, in the storage's own order. */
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
  return execInTurn(callSource(readEntries, prefixOf(appId), keyPrefix, maxEntries, maxChars));
}

/** All of an app's values; entries that aren't JSON are left out. */
export async function readAppStorage(appId: string): Promise<Record<string, unknown>> {
  const entries = await listAppEntries(appId);
  const parsed = entries.map(({ key, value }) => [key, parseValue(value)]);
  return Object.fromEntries(parsed.filter(([, value]) => value !== undefined));
}

/**
 * Sends an app's values to its page. An app could overwrite values that it takes for missing, so while
 * the shell can't be reached, the page gets no message. Resolves after the first attempt.
 */
export async function sendAppStorage(
  appId: string,
  page: { isThere(): boolean; send(channel: string, values: object): unknown },
): Promise<void> {
  try {
    const values = await readAppStorage(appId);
    if (page.isThere()) page.send('kivo:storage-init', values);
  } catch (error) {
    console.warn(`[app-storage] the values of ${appId} are not known yet:`, messageOf(error));
    const sendAgain = () => page.isThere() && sendAppStorage(appId, page);
    setTimeout(sendAgain, RETRY_MS).unref();
  }
}

function parseValue(text: string | null): unknown {
  try {
    return JSON.parse(text ?? '');
  } catch {
    return undefined;
  }
}

// These two run in the shell page.

function readEntries(prefix: string, keyPrefix: string, maxEntries: number, maxChars: number) {
  return Object.keys(localStorage)
    .filter((name) => name.startsWith(prefix + keyPrefix))
    .slice(0, maxEntries)
    .map((name) => ({
      key: name.slice(prefix.length),
      value: (localStorage.getItem(name) ?? '').slice(0, maxChars),
    }));
}

function writeEntry(name: string, text: string, appsPrefix: string, maxChars: number): boolean {
  const sizeOf = (entry: string) => {
    const stored = localStorage.getItem(entry);
    return stored === null ? 0 : entry.length + stored.length;
  };
  const measure = () =>
    Object.keys(localStorage)
      .filter((entry) => entry.startsWith(appsPrefix))
      .reduce((sum, entry) => sum + sizeOf(entry), 0);
  // A running total, so that a write needn't read every entry. Removals leave it too high.
  const page = globalThis as { __appStorageChars?: number };
  const growth = name.length + text.length - sizeOf(name);
  let used = page.__appStorageChars;
  if (used === undefined || used + growth > maxChars) used = measure();
  page.__appStorageChars = used;
  if (growth > 0 && used + growth > maxChars) return false;
  try {
    localStorage.setItem(name, text);
  } catch {
    return false;
  }
  page.__appStorageChars = used + growth;
  return true;
}
