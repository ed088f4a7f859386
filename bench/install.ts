// Installing a package of 1,000 files (20 MB), against `unzip`, `sha256sum` and `sync` of its files.
import { randomBytes } from 'node:crypto';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { getAppsRoot } from '../main/app-home/app-paths.ts';
import { installService } from '../main/install/install-service.ts';
import { requestFor, sampleFiles, zipOf } from '../testing/sample-package.ts';
import { type BenchmarkResult, compare } from './compare.ts';
import { inTemporaryFolder, timeShell } from './sample-app.ts';

const plainInstall = `unzip -q "$1" -d "$2" &&
  find "$2" -type f -print0 | xargs -0 sha256sum && find "$2" -print0 | xargs -0 sync`;

export default function measureInstall(): Promise<BenchmarkResult> {
  return inTemporaryFolder(async (folder) => {
    process.env.KIVOSTRELL_STAGING_ROOT = join(folder, 'staging');
    const request = requestFor(zipOf(sampleFiles({}, makeFiles())));
    const stallsMs: number[] = [];

    const ours = async () => {
      const delay = monitorEventLoopDelay({ resolution: 1 });
      delay.enable();
      const start = performance.now();
      const result = await installService.installArtifact(request);
      const took = performance.now() - start;
      delay.disable();
      if (!result.ok) throw new Error(result.error.message);
      stallsMs.push(delay.max / 1e6);
      rmSync(getAppsRoot(), { recursive: true });
      return took;
    };
    const plain = async () => {
      const target = join(folder, 'unzipped');
      const took = timeShell(plainInstall, request.artifactPath, target);
      rmSync(target, { recursive: true });
      return took;
    };
    const { ratio, details } = await compare(ours, plain, 'ms');
    stallsMs.sort((a, b) => a - b);
    const [median, worst] = [stallsMs[stallsMs.length >> 1], stallsMs.at(-1)];
    const stalls = `longest event loop stall: median ${median?.toFixed(1)} ms, worst ${worst?.toFixed(1)} ms (goal 50)`;
    return { goal: 0.9, ratio, details: [...details, stalls] };
  });
}

/** Half scripts, which compress, and half images, which don't. */
function makeFiles() {
  const files = Array.from({ length: 1_000 }, (_, number) =>
    number % 2 === 0
      ? [`code/part${number % 20}/${number}.js`, randomBytes(10_000).toString('hex')]
      : [`assets/part${number % 20}/${number}.png`, randomBytes(20_000)],
  );
  return Object.fromEntries(files);
}
