import type { ProcessInfo } from '@kivostrell/desktop-runtime/interface';
import { getDesktop } from '../../core/desktop.ts';

let last = { usage: process.cpuUsage(), atMs: performance.now() };

/** All processes of the program: the browser's, and this one. */
export async function readProcessMetrics(options?: { skipsMemory?: boolean }) {
  return [...(await getDesktop().processes(options)), measureMainProcess()];
}

/** In percent of one processor: the GPU process, and everything else. */
export function sumCpu(processes: readonly ProcessInfo[]): { cpu: number; gpu: number } {
  const sums = { cpu: 0, gpu: 0 };
  for (const { type, cpuPercent } of processes) {
    if (Number.isFinite(cpuPercent)) sums[type === 'gpu' ? 'gpu' : 'cpu'] += cpuPercent;
  }
  return sums;
}

function measureMainProcess(): ProcessInfo {
  const { user, system } = process.cpuUsage(last.usage);
  const elapsedMs = performance.now() - last.atMs;
  last = { usage: process.cpuUsage(), atMs: performance.now() };
  const cpuPercent = ((user + system) / 1000 / elapsedMs) * 100;
  return { pid: process.pid, type: 'other', cpuPercent, memoryBytes: process.memoryUsage.rss() };
}
