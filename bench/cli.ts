// The start of `kivoapp --help` and of `kivoapp logs`, against an empty Node start.
import { spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { openDesktop } from '../testing/desktop-driver.ts';
import { dataOf, kivoappEnv, kivoappScript, runKivoapp } from '../testing/kivoapp.ts';
import { type BenchmarkResult, compare } from './compare.ts';

const helpGoal = 1.5;
const logsGoal = 2.5;

export default async function measureCli(): Promise<BenchmarkResult> {
  const desktop = await openDesktop();
  const { home } = desktop;
  const timeNode =
    (...args: string[]) =>
    async () => {
      const start = performance.now();
      const { status, stderr } = spawnSync(process.execPath, args, { env: kivoappEnv(home) });
      if (status !== 0) throw new Error(String(stderr));
      return performance.now() - start;
    };
  try {
    dataOf(
      await runKivoapp(home, ['create', 'prepare', '--app-id', 'bench', '--dir', 'app', '--json']),
    );
    const { appId } = dataOf(await runKivoapp(home, ['deliver', '--dir', 'app', '--json']));
    const empty = join(home, 'empty.mjs');
    writeFileSync(empty, '');
    const help = await compare(timeNode(kivoappScript, '--help'), timeNode(empty), 'ms');
    const logs = await compare(timeNode(kivoappScript, 'logs', appId), timeNode(empty), 'ms');
    const details = [
      ...help.details.map((line) => `--help, ${line}`),
      `--help: ${help.ratio.toFixed(2)} (goal ${helpGoal.toFixed(2)})`,
      ...logs.details.map((line) => `logs, ${line}`),
    ];
    return { goal: logsGoal, ratio: logs.ratio, details };
  } finally {
    await desktop.close();
  }
}
