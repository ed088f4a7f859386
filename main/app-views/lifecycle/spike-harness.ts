// With `WCV_SPIKE=1`, records what app views cost, for tuning the pressure and hibernation limits.
// `scripts/aggregate-wcv-spike.ts` sums up the files.
import { appendFileSync, mkdirSync } from 'node:fs';
import { freemem, totalmem } from 'node:os';
import { dirname, join } from 'node:path';
import type { ProcessInfo } from '@kivostrell/desktop-runtime/interface';
import { messageOf } from '../../../contracts/message-of.ts';
import { getUserDataDir } from '../../core/paths.ts';
import { getAppViewManager } from '../current-manager.ts';
import { readProcessMetrics, sumCpu } from './process-metrics.ts';

const SAMPLE_INTERVAL_MS = 5_000;

const typeNames: Record<ProcessInfo['type'], string> = {
  browser: 'Browser',
  gpu: 'GPU',
  page: 'Tab',
  utility: 'Utility',
  other: 'Unknown',
};

export type SpikeSample = Awaited<ReturnType<typeof takeSample>>;

/** Returns a function that stops it. */
export function startSpikeHarness(): () => void {
  const stamp = new Date().toISOString().replace(/[:.]/g, '-');
  const path = join(getUserDataDir(), 'wcv-spike', `${stamp}.jsonl`);
  const timer = setInterval(async () => {
    const sample = await takeSample();
    try {
      mkdirSync(dirname(path), { recursive: true });
      appendFileSync(path, `${JSON.stringify(sample)}\n`);
    } catch (error) {
      console.warn('[wcv-spike] write failed:', messageOf(error));
    }
  }, SAMPLE_INTERVAL_MS).unref();
  console.log(`[wcv-spike] started → ${path}`);
  return () => {
    clearInterval(timer);
    console.log(`[wcv-spike] stopped → ${path}`);
  };
}

async function takeSample() {
  const processes = await readProcessMetrics().catch((error): ProcessInfo[] => {
    console.warn('[wcv-spike] reading process metrics failed:', messageOf(error));
    return [];
  });
  const { cpu, gpu } = sumCpu(processes);
  const [free, total] = [freemem(), totalmem()];
  return {
    ts: Date.now(),
    wcvCount: getAppViewManager()?.listViews().length ?? 0,
    appType: process.env.WCV_SPIKE_APP_TYPE ?? 'mixed',
    memoryFreeRatio: total > 0 ? free / total : 1,
    memoryFreeBytes: free,
    memoryTotalBytes: total,
    cpuAggregate: cpu,
    gpuAggregate: gpu,
    rendererCount: processes.filter(({ type }) => type === 'page').length,
    utilityCount: processes.filter(({ type }) => type === 'utility').length,
    perWcvMemMB: processes.map(({ type, pid, memoryBytes }) => ({
      type: typeNames[type],
      pid,
      memoryMB: Math.round(memoryBytes / 2 ** 20),
    })),
  };
}
