// The marketplace's own files in the user data folder. Only their owner may read them.
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { renameWithRetrySync } from '@kivostrell/node-kit/atomic-write';
import { getUserDataDir } from '../core/paths.ts';

const SUBDIR = '.kivostrell';

export const marketplaceFile = (name: string) => join(getUserDataDir(), SUBDIR, name);

/** Atomic and synchronous, so that two read-modify-write cycles never interleave. */
export function writeMarketplaceFile(name: string, content: string): void {
  const temporaryPath = marketplaceFile(`${name}.tmp`);
  mkdirSync(marketplaceFile(''), { recursive: true });
  // The mode applies only to a new file.
  rmSync(temporaryPath, { force: true });
  writeFileSync(temporaryPath, content, { mode: 0o600, flush: true });
  renameWithRetrySync(temporaryPath, marketplaceFile(name));
}
