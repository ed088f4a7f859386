import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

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
    renameSync(temporaryPath, path);
  } catch (error) {
    rmSync(temporaryPath, { force: true });
    throw error;
  }
}
