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
/** The browser calls its helpers by what they serve: `network.mojom.NetworkService` for one. */
const typeOf = (name: string) => types[name] ?? (name.includes('.mojom.') ? 'utility' : 'other');

/** Remembers the last measurement of each process, since load is a difference. */
export class ProcessList {
  #last = new Map<number, { cpuSeconds: number; atMs: number }>();

  async read(browser: ProtocolSession): Promise<ProcessInfo[]> {
    const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
    return Promise.all(processInfo.map((info: Params) => this.#measure(info)));
  }

  async #measure({ id: pid, type, cpuTime: cpuSeconds }: Params): Promise<ProcessInfo> {
    const atMs = performance.now();
    const last = this.#last.get(pid);
    this.#last.set(pid, { cpuSeconds, atMs });
    const load = last ? (cpuSeconds - last.cpuSeconds) / ((atMs - last.atMs) / 1000) : 0;
    return {
      pid,
      type: typeOf(type),
      cpuPercent: load * 100,
      memoryBytes: await readMemory(pid).catch(() => 0),
    };
  }
}

async function readMemory(pid: number): Promise<number> {
  if (process.platform === 'linux') {
    const status = await readFile(`/proc/${pid}/status`, 'utf8');
    return Number(/VmRSS:\s+(\d+)/.exec(status)?.[1] ?? 0) * 1024;
  }
  if (process.platform === 'win32') return 0;
  const { stdout } = await promisify(execFile)('ps', ['-o', 'rss=', '-p', String(pid)]);
  return Number(stdout) * 1024;
}

export async function readGpuInfo(browser: ProtocolSession): Promise<GpuInfo> {
  const { gpu } = await browser.send('SystemInfo.getInfo');
  return { featureStatus: gpu.featureStatus, auxAttributes: gpu.auxAttributes };
}
