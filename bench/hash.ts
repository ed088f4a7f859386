// The comparable hash of an app's copy, against `sha256sum` of the same files.
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { hashComparableAppFiles } from '../main/app-branch/hash.ts';
import { type BenchmarkResult, compare } from './compare.ts';
import { inTemporaryFolder, makeLargeCopy, sumsOfFolder, timeShell } from './sample-app.ts';

const longestGapMs = 50;

export default function measureHash(): Promise<BenchmarkResult> {
  return inTemporaryFolder(async (folder) => {
    makeLargeCopy(folder);
    let gapMs = 0;
    const ours = async () => {
      const delay = monitorEventLoopDelay({ resolution: 1 });
      delay.enable();
      const start = performance.now();
      await hashComparableAppFiles(folder);
      const took = performance.now() - start;
      delay.disable();
      gapMs = Math.max(gapMs, delay.max / 1e6);
      return took;
    };
    const plain = async () => timeShell(sumsOfFolder, folder);
    const { ratio, details } = await compare(ours, plain, 'ms');
    const gap = `longest gap of the event loop: ${gapMs.toFixed(1)} ms (goal ${longestGapMs})`;
    return { goal: 2, ratio, details: [...details, gap] };
  });
}
