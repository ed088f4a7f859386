// The shell's preferences in local storage. A failed read gives the default; a failed write is skipped.
import { readFormerKey } from '../migrations/former-keys.ts';

export function readPreference(key: string): string | null {
  try {
    return localStorage.getItem(key) ?? readFormerKey(key);
  } catch {
    return null;
  }
}

export function writePreference(key: string, value: string | null): void {
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  } catch {
    // The store still changes in memory.
  }
}
