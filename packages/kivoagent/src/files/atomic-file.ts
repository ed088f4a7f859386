// Atomic file writes, and backups of corrupt files.
import {
  closeSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname } from 'node:path';
import { renameWithRetrySync } from '@kivostrell/node-kit/atomic-write';

let writes = 0;

export function writeAtomic(path: string, content: string): void {
  const temporary = `${path}.${process.pid}-${Date.now()}-${writes++}.tmp`;
  mkdirSync(dirname(path), { recursive: true });
  try {
    const file = openSync(temporary, 'w', 0o600);
    try {
      writeFileSync(file, content);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameWithRetrySync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** Returns undefined if the file is missing or corrupt. A corrupt file is renamed and kept. */
export function readJson<T>(path: string): T | undefined {
  if (!existsSync(path)) return undefined;
  const text = readFileSync(path, 'utf8');
  try {
    return JSON.parse(text) as T;
  } catch {
    setAside(path);
    return undefined;
  }
}

export const asideName = (path: string) => `${path}.damaged-${Date.now()}-${writes++}`;

/** Renames a corrupt file and its companion files, so that they are kept as a backup. */
export function setAside(path: string, ...suffixes: string[]): void {
  const aside = asideName(path);
  for (const suffix of ['', ...suffixes]) {
    if (existsSync(path + suffix)) renameSync(path + suffix, aside + suffix);
  }
  reportDamage(path, aside);
}

type DamageListener = (file: { path: string; copyPath: string }) => void;
let damageListener: DamageListener | undefined;

/** Tells the host of each corrupt file and its backup. Replaces an earlier listener. */
export function onCorruptFile(listener: DamageListener): void {
  damageListener = listener;
}

export function reportDamage(path: string, copyPath: string): void {
  console.warn(`[kivoagent] ${path} was damaged. It is kept as ${copyPath}`);
  damageListener?.({ path, copyPath });
}
