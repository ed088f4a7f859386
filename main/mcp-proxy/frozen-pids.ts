// A frozen server cannot notice that a killed desktop has closed its input, and would stay forever.
// The next start continues it, which does no harm if its id now belongs to another process.
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { messageOf } from '../../contracts/message-of.ts';
import { getUserDataDir } from '../core/paths.ts';

const listPath = () => join(getUserDataDir(), 'frozen-servers.txt');

export function recordFrozenPids(pids: readonly number[]): void {
  try {
    replaceFileSync(listPath(), pids.join('\n'));
  } catch (error) {
    console.warn('[freeze-manager] cannot record the frozen servers:', messageOf(error));
  }
}

export async function continueOrphanedServers(): Promise<void> {
  const list = await readFile(listPath(), 'utf8').catch(() => '');
  for (const pid of list.match(/^[1-9]\d*$/gm) ?? []) {
    try {
      process.kill(Number(pid), 'SIGCONT');
    } catch {
      // It has ended.
    }
  }
  if (list) await rm(listPath(), { force: true });
}
