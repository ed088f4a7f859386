import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import type { Params, ProtocolSession } from './browser/protocol.ts';
import type { GpuInfo, ProcessInfo } from './interface.ts';

const types: Record<string, ProcessInfo['type']> = {
  browser: 'browser',
  GPU: 'gpu',
  renderer: 'page',
};
/** Utility processes are named after their service, such as `network.mojom.NetworkService`. */
const typeOf = (name: string) => types[name] ?? (name.includes('.mojom.') ? 'utility' : 'other');

/** Keeps each process's last sample, since CPU load is the difference between two. */
export class ProcessList {
  #last = new Map<number, { cpuSeconds: number; atMs: number }>();

  async read(browser: ProtocolSession, skipsMemory: boolean): Promise<ProcessInfo[]> {
    const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
    return Promise.all(processInfo.map((info: Params) => this.#measure(info, skipsMemory)));
  }

  async #measure(info: Params, skipsMemory: boolean): Promise<ProcessInfo> {
    const { id: pid, type, cpuTime: cpuSeconds } = info;
    const atMs = performance.now();
    const last = this.#last.get(pid);
    this.#last.set(pid, { cpuSeconds, atMs });
    const load = last ? (cpuSeconds - last.cpuSeconds) / ((atMs - last.atMs) / 1000) : 0;
    return {
      pid,
      type: typeOf(type),
      cpuPercent: load * 100,
      memoryBytes: skipsMemory ? 0 : await readMemory(pid),
    };
  }
}

/** 0 when the process is gone. */
export function readMemory(pid: number): Promise<number> {
  return readKilobytes(pid).then(
    (kilobytes) => kilobytes * 1024,
    () => 0,
  );
}

async function readKilobytes(pid: number): Promise<number> {
  if (process.platform === 'linux') {
    // The resident size counts shared libraries in full for every process, so use the proportional
    // one. Where the sandbox hides that, anonymous memory comes closest.
    const report = await readFile(`/proc/${pid}/smaps_rollup`, 'utf8').catch(() =>
      readFile(`/proc/${pid}/status`, 'utf8'),
    );
    return Number(/^(?:Pss|RssAnon):\s+(\d+)/m.exec(report)?.[1] ?? 0);
  }
  if (process.platform === 'win32') return 0;
  const { stdout } = await promisify(execFile)('ps', ['-o', 'rss=', '-p', String(pid)]);
  return Number(stdout);
}

export async function readGpuInfo(browser: ProtocolSession): Promise<GpuInfo> {
  const { gpu } = await browser.send('SystemInfo.getInfo');
  return { featureStatus: gpu.featureStatus, auxAttributes: gpu.auxAttributes };
}
