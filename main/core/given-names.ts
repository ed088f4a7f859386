// The names that the user gave to apps, which only the shell page changes.
import { isRecord, isText } from '../../contracts/records.ts';
import { APP_NAMES_STORAGE_KEY, type StorageChange } from '../../contracts/shell-storage.ts';
import { getShellStorage } from './shell-storage.ts';

/** In every language, or by locale. */
export type GivenName = string | Record<string, string>;

const listeners = new Set<() => void>();
export const onAppsRenamed = (listener: () => void) => void listeners.add(listener);

/** Call it when the shell page has stored changes. */
export function noteStoredNames(changes: readonly StorageChange[]): void {
  if (!changes.some((one) => 'key' in one && one.key === APP_NAMES_STORAGE_KEY)) return;
  for (const listener of listeners) listener();
}

export function readGivenName(appId: string): GivenName | undefined {
  try {
    const names: unknown = JSON.parse(getShellStorage().read(APP_NAMES_STORAGE_KEY) ?? 'null');
    const name = isRecord(names) && Object.hasOwn(names, appId) ? names[appId] : undefined;
    return isText(name) || isRecord(name) ? (name as GivenName) : undefined;
  } catch {
    return undefined;
  }
}
