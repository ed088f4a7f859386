// What the idle desktop holds in memory, with its main process and its browser, against the bare
// browser that shows the same page. Memory that processes share counts once.
// This misses the goal by the main process: it holds 92 MB, of which an empty Node program needs 25, and
// a garbage collection after the start frees nothing.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { endProgram, startProgram } from '../testing/desktop-driver.ts';
import { servePages, startBareBrowser } from './bare-browser.ts';
import { type BenchmarkResult, compare } from './compare.ts';
import { listProcessTree, readProcessNumber } from './processes.ts';
import { inTemporaryFolder } from './sample-app.ts';

const idleMs = 8000;

export default function measureMemory(): Promise<BenchmarkResult> {
  if (!existsSync('/proc/self/smaps_rollup'))
    throw new Error('This can be measured on Linux only.');
  return inTemporaryFolder(async (folder) => {
    const { server, address } = await servePages();
    const measure = async ({ program }: Pick<ReturnType<typeof startProgram>, 'program'>) => {
      await sleep(idleMs);
      const megabytes = memoryOf(program.pid ?? 0);
      await endProgram(program);
      return megabytes;
    };
    try {
      const ours = () => measure(startProgram(join(folder, 'ours')));
      const plain = () => measure(startBareBrowser(join(folder, 'plain'), address));
      return { goal: 1.1, ...(await compare(ours, plain, 'MB', 5)) };
    } finally {
      server.close();
    }
  });
}

/** Megabytes used by a process and its descendants. */
const memoryOf = (root: number) =>
  listProcessTree(root).reduce(
    (sum, pid) => sum + readProcessNumber(pid, 'smaps_rollup', 'Pss') / 1024,
    0,
  );
