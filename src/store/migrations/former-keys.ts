// The former brand stored the shell's state under other key prefixes. Its keys are never removed.

const PREFIX_MAP = [
  ['quarnstrell-', 'kivostrell-'],
  ['quarnagent-', 'kivoagent-'],
  ['qv-', 'kivo-'],
] as const;

const KEYS_FLAG = 'kivo.ls.migrated';

/** Copies each former key to its current name, unless that holds a value. */
export function migrateLocalStorageKeys(): void {
  runOnce(KEYS_FLAG, (key, value) => {
    const pair = PREFIX_MAP.find(([former]) => key.startsWith(former));
    if (pair) setIfAbsent(key.replace(pair[0], pair[1]), value);
  });
}

/** Only until the keys are copied: after that, a key that is absent was removed on purpose. */
export function readFormerKey(key: string): string | null {
  const pair = PREFIX_MAP.find(([, current]) => key.startsWith(current));
  if (!pair || localStorage.getItem(KEYS_FLAG) !== null) return null;
  return localStorage.getItem(key.replace(pair[1], pair[0]));
}

/** Visits every stored key. After a storage failure the flag stays unset and the next start retries. */
export function runOnce(flag: string, visit: (key: string, value: string) => void): void {
  try {
    if (localStorage.getItem(flag) !== null) return;
    const keys = Array.from({ length: localStorage.length }, (_, at) => localStorage.key(at) ?? '');
    let isComplete = true;
    for (const key of keys) {
      try {
        visit(key, localStorage.getItem(key) ?? '');
      } catch {
        isComplete = false; // Over the quota; smaller values may still fit.
      }
    }
    if (isComplete) localStorage.setItem(flag, String(Date.now()));
  } catch {
    // The storage is unavailable or full.
  }
}

export function setIfAbsent(key: string, value: string): void {
  if (localStorage.getItem(key) === null) localStorage.setItem(key, value);
}
