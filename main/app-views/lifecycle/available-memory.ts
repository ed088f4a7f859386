import { execFile } from 'node:child_process';
import { freemem, totalmem } from 'node:os';
import { promisify } from 'node:util';

const VM_STAT_PATH = '/usr/bin/vm_stat';
const VM_STAT_TIMEOUT_MS = 2_000;
const DARWIN_MEM_SAMPLE_MS = 5_000;

/** The ratio falls back to 1, so that a failed reading never counts as pressure. */
const darwin = { ratio: 1, nextRefreshAt: 0 };

/** The share of the machine's memory that programs can still get, from 0 to 1. Never waits. */
export function readAvailableMemoryRatio(): number {
  if (process.platform !== 'darwin') return totalmem() > 0 ? freemem() / totalmem() : 1;
  // On macOS `freemem` counts only wholly free pages: a few percent even on a healthy machine.
  if (performance.now() >= darwin.nextRefreshAt) void refreshDarwinRatio();
  return darwin.ratio;
}

async function refreshDarwinRatio(): Promise<void> {
  darwin.nextRefreshAt = Number.POSITIVE_INFINITY;
  try {
    const { stdout } = await promisify(execFile)(VM_STAT_PATH, { timeout: VM_STAT_TIMEOUT_MS });
    darwin.ratio = parseVmStatAvailableRatio(stdout, totalmem()) ?? 1;
  } catch {
    darwin.ratio = 1;
  }
  darwin.nextRefreshAt = performance.now() + DARWIN_MEM_SAMPLE_MS;
}

export function parseVmStatAvailableRatio(text: string, totalBytes: number): number | undefined {
  const pageSize = Number(/page size of (\d+) bytes/.exec(text)?.[1] ?? 4096);
  const count = (label: string) =>
    Number(new RegExp(`Pages ${label}:\\s+(\\d+)\\.`).exec(text)?.[1]);
  const optional = (count('speculative') || 0) + (count('purgeable') || 0);
  const ratio = ((count('free') + count('inactive') + optional) * pageSize) / totalBytes;
  const isValid = totalBytes > 0 && pageSize > 0 && Number.isFinite(ratio);
  return isValid ? Math.min(ratio, 1) : undefined;
}
