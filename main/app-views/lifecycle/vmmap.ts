// Counts the graphics memory regions of a process with the `vmmap` tool of macOS.
import { execFile } from 'node:child_process';

export const VMMAP_TIMEOUT_MS = 10_000;
const KILL_DELAY_MS = 1_000;
const MAX_OUTPUT_BYTES = 1024 * 1024;

/** Undefined when the tool fails or prints no count. */
export function countGpuRegions(pid: number): Promise<number | 'timeout' | undefined> {
  return new Promise((resolve) => {
    const args = ['--summary', String(pid)];
    const child = execFile('vmmap', args, { maxBuffer: MAX_OUTPUT_BYTES }, (error, stdout) => {
      clearTimeout(timer);
      resolve(error ? undefined : parseIOAcceleratorRegionCount(stdout));
    });
    const timer = setTimeout(() => {
      resolve('timeout');
      child.kill('SIGTERM');
      setTimeout(() => child.kill('SIGKILL'), KILL_DELAY_MS).unref();
    }, VMMAP_TIMEOUT_MS).unref();
  });
}

export function parseIOAcceleratorRegionCount(text: string): number | undefined {
  const row = text.split('\n').find((line) => line.trim().startsWith('IOAccelerator (graphics)'));
  const count = row?.split(/\s+/).findLast((column) => /^\d[\d,]*$/.test(column));
  return count === undefined ? undefined : Number(count.replaceAll(',', ''));
}
