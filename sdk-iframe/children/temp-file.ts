import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { randomSuffix } from '@kivostrell/node-kit/atomic-write';
import type { ServerConfig } from '../server/config.ts';

/** For a text that is too long for a command line. The file exists while `use` runs. */
export async function withTempFile<Result>(
  { runStoreRoot }: Pick<ServerConfig, 'runStoreRoot'>,
  content: string,
  use: (path: string) => Promise<Result>,
): Promise<Result> {
  const folder = join(runStoreRoot, 'scratch');
  const path = join(folder, `${process.pid}-${Date.now()}-${randomSuffix()}.txt`);
  mkdirSync(folder, { recursive: true });
  try {
    writeFileSync(path, content);
    return await use(path);
  } finally {
    rmSync(path, { force: true });
  }
}
