// Sums up the files that the desktop writes with `WCV_SPIKE=1`, by app type and number of views.
import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import type { SpikeSample } from '../main/app-views/lifecycle/spike-harness.ts';

const paths = process.argv.slice(2);
if (paths.length === 0) fail('usage: aggregate-wcv-spike <file1.jsonl> [file2.jsonl ...]');
const samples = paths.flatMap(loadSamples);
if (samples.length === 0) fail('no samples loaded');

console.log('\n=== Aggregate (P50 / P95 / MAX) ===\n');
const groups = Map.groupBy(samples, ({ appType, wcvCount }) => `${appType}::${bucketOf(wcvCount)}`);
for (const [key, group] of [...groups].sort(([a], [b]) => a.localeCompare(b))) {
  const cpu = group.map((sample) => sample.cpuAggregate);
  const gpu = group.map((sample) => sample.gpuAggregate);
  const free = group.map((sample) => sample.memoryFreeRatio * 100);
  const used = group.map((sample) => (sample.memoryTotalBytes - sample.memoryFreeBytes) / 2 ** 20);
  console.log(`${key} (n=${group.length})
  cpu:       ${summarize(cpu, '%', 'max')}
  gpu:       ${summarize(gpu, '%', 'max')}
  mem free:  ${summarize(free, '%', 'min')}
  mem used:  ${summarize(used, 'MB', 'max')}
`);
}
console.log(`=== Suggested thresholds ===
  PRESSURE_CPU_THRESHOLD: 80%  (review if any p95 > 80% during steady-state)
  PRESSURE_GPU_THRESHOLD: 80%  (review if any p95 > 80% during steady-state)
  PRESSURE_MEM_FREE_RATIO: 0.10 (review if any wcv-count config has min < 10%)
  WCV_MAX_LIVE_VIEWS: 6 (review if 4-WCV config still hits memory floor)`);

function loadSamples(path: string): SpikeSample[] {
  const lines = readFileSync(path, 'utf8')
    .split('\n')
    .filter((line) => line.trim());
  console.log(`[load] ${basename(path)} → ${lines.length} samples`);
  return lines.flatMap((line) => {
    try {
      return JSON.parse(line) ?? [];
    } catch {
      return [];
    }
  });
}

function bucketOf(viewCount: number): number {
  return [4, 6].find((limit) => viewCount <= limit) ?? 10;
}

function summarize(values: number[], unit: '%' | 'MB', extreme: 'min' | 'max'): string {
  const sorted = values.toSorted((a, b) => a - b);
  const format = (quantile: number) => {
    const value = percentile(sorted, quantile);
    return (Number.isFinite(value) ? value.toFixed(unit === '%' ? 1 : 0) : '?') + unit;
  };
  return `p50=${format(0.5)} p95=${format(0.95)} ${extreme}=${format(extreme === 'max' ? 1 : 0)}`;
}

function percentile(sorted: number[], quantile: number): number {
  const position = (sorted.length - 1) * quantile;
  const below = sorted[Math.floor(position)] ?? Number.NaN;
  const above = sorted[Math.ceil(position)] ?? Number.NaN;
  return below + (above - below) * (position % 1);
}

function fail(message: string): never {
  console.error(message);
  process.exit(1);
}
