// The marketplace's own files in the user data folder. Only their owner may read them.
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { getUserDataDir } from '../core/paths.ts';

const SUBDIR = '.kivostrell';

export const marketplaceFile = (name: string) => join(getUserDataDir(), SUBDIR, name);

export const writeMarketplaceFile = (name: string, content: string) =>
  replaceFileSync(marketplaceFile(name), content, { mode: 0o600, flush: true });
