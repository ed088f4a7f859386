// The marketplace's own files in the user data folder. Only their owner may read them.
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../../contracts/records.ts';
import { getUserDataDir } from '../core/paths.ts';

const SUBDIR = '.kivostrell';

export const marketplaceFile = (name: string) => join(getUserDataDir(), SUBDIR, name);

/** Undefined unless the file holds a JSON object. */
export function readJsonObject(path: string): Record<string, unknown> | undefined {
  try {
    const content: unknown = JSON.parse(readFileSync(path, 'utf8'));
    return isRecord(content) ? content : undefined;
  } catch {
    return undefined;
  }
}

/** Atomic and synchronous, so that two read-modify-write cycles never interleave. */
export function writeMarketplaceFile(name: string, content: string): void {
  const temporaryPath = marketplaceFile(`${name}.tmp`);
  mkdirSync(marketplaceFile(''), { recursive: true });
  // The mode applies only to a new file.
  rmSync(temporaryPath, { force: true });
  writeFileSync(temporaryPath, content, { mode: 0o600, flush: true });
  renameSync(temporaryPath, marketplaceFile(name));
}
