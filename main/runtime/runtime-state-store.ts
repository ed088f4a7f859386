// What an app remembers between background runs: one JSON document, read and written whole.
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { sanitizeAppId } from '../app-home/app-paths.ts';

/** By file path. */
const cache = new Map<string, unknown>();

export const getRuntimeStateFile = (root: string, appId: string) =>
  join(root, 'runtime-state', `${sanitizeAppId(appId)}.json`);

/** Null if there is no readable state. */
export function readRuntimeState(root: string, appId: string): unknown {
  const file = getRuntimeStateFile(root, appId);
  try {
    if (!cache.has(file)) cache.set(file, JSON.parse(readFileSync(file, 'utf8')));
    return cache.get(file);
  } catch {
    return null;
  }
}

export function writeRuntimeState(root: string, appId: string, state: unknown): void {
  const file = getRuntimeStateFile(root, appId);
  mkdirSync(dirname(file), { recursive: true });
  replaceFileSync(file, JSON.stringify(state));
  cache.set(file, state);
}

/** Call after moving or removing the file. */
export function forgetRuntimeState(root: string, appId: string): void {
  cache.delete(getRuntimeStateFile(root, appId));
}
