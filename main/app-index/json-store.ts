import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { renameWithRetrySync } from '@kivostrell/node-kit/atomic-write';

/**
 * Replaces a small JSON file atomically. It is synchronous, so that two read-modify-write cycles
 * never interleave.
 */
export function writeJsonStore(folder: string, name: string, value: unknown): void {
  const path = join(folder, name);
  const temporaryPath = `${path}.${process.pid}.tmp`;
  mkdirSync(folder, { recursive: true });
  try {
    writeFileSync(temporaryPath, JSON.stringify(value, null, 2), { flush: true });
    renameWithRetrySync(temporaryPath, path);
  } catch (error) {
    rmSync(temporaryPath, { force: true });
    throw error;
  }
}
