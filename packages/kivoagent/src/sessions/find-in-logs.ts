import { createReadStream } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';

/** Longer than any match. */
const overlap = 500;

/** Everything in the stored sessions of all apps that matches a global pattern for ASCII text. */
export async function findInLogs(sessionDir: string, pattern: RegExp): Promise<Set<string>> {
  const names = await readdir(sessionDir, { recursive: true }).catch(() => []);
  const found = new Set<string>();
  for (const name of names.filter((one) => one.endsWith('.jsonl'))) {
    let rest = '';
    const options = { encoding: 'latin1', highWaterMark: 2 ** 20 } as const;
    for await (const chunk of createReadStream(join(sessionDir, name), options)) {
      const text = rest + chunk;
      for (const match of text.match(pattern) ?? []) found.add(match);
      rest = text.slice(-overlap);
    }
  }
  return found;
}
