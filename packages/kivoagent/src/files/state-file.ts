// The engine's own files, which hold what the user has said, and backups of corrupt ones.
import { existsSync, readFileSync } from 'node:fs';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { setAside } from '@kivostrell/node-kit/damaged-file';

export const writePrivate = (path: string, content: string) =>
  replaceFileSync(path, content, { mode: 0o600, flush: true });

/** Returns undefined if the file is missing or corrupt. A corrupt file is renamed and kept. */
export function readJson<T>(path: string): T | undefined {
  if (!existsSync(path)) return undefined;
  const text = readFileSync(path, 'utf8');
  try {
    return JSON.parse(text) as T;
  } catch {
    reportDamage(path, setAside(path));
    return undefined;
  }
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
