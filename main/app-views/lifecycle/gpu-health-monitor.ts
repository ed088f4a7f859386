// On macOS the GPU process can pile up graphics memory until views turn black. When it does, hidden
// views are hibernated first; if that doesn't help, all views are rebuilt.
import { messageOf } from '../../../contracts/message-of.ts';
import { getDesktop } from '../../core/desktop.ts';
import { getAppViewManager } from '../current-manager.ts';
import { logDiagnostic } from '../journal.ts';
import { countGpuRegions, VMMAP_TIMEOUT_MS } from './vmmap.ts';

const REGION_THRESHOLD = 30_000;
const SCAN_INTERVAL_MS = 5 * 60_000;
const FIRST_SCAN_DELAY_MS = 30_000;
const RECOVERY_CONFIRM_TICKS = 2;

interface GpuHealthHost {
  findGpuPid(): Promise<number | undefined>;
  countRegions: typeof countGpuRegions;
  /** Returns the apps that it hibernated. */
  hibernate(): Promise<string[]>;
  rebuildViews(reason: string): void;
  log: typeof logDiagnostic;
}

const desktopHost: GpuHealthHost = {
  findGpuPid: async () => {
    const processes = await getDesktop().processes({ skipsMemory: true });
    return processes.find(({ type, pid }) => type === 'gpu' && pid > 0)?.pid;
  },
  countRegions: countGpuRegions,
  hibernate: async () =>
    getAppViewManager()?.hibernation.runLifecycleMaintenance('gpu-pressure', true) ?? [],
  rebuildViews: (reason) => getAppViewManager()?.handleGpuProcessLoss(reason),
  log: logDiagnostic,
};

/** For macOS only. Returns a function that stops it. */
export function startGpuHealthMonitor(host = desktopHost): () => void {
  let overCount = 0;
  const scan = (name: string) => async () => {
    try {
      const reading = await readRegions(host);
      if (!reading) return;
      host.log('gpu_health_scan_ok', { ...reading, consecutiveOverThreshold: overCount });
      overCount = reading.regions > REGION_THRESHOLD ? overCount + 1 : 0;
      if (overCount > 0) await relieve(host, reading, overCount);
    } catch (error) {
      console.warn(`[gpu-health] ${name} threw:`, messageOf(error));
    }
  };
  const repeating = setInterval(scan('scan'), SCAN_INTERVAL_MS).unref();
  const first = setTimeout(scan('first scan'), FIRST_SCAN_DELAY_MS).unref();
  console.log(`[gpu-health] started (tick=${SCAN_INTERVAL_MS}ms threshold=${REGION_THRESHOLD})`);
  host.log('gpu_health_monitor_started', {
    intervalMs: SCAN_INTERVAL_MS,
    firstScanDelayMs: FIRST_SCAN_DELAY_MS,
    threshold: REGION_THRESHOLD,
    confirmTicks: RECOVERY_CONFIRM_TICKS,
    vmmapTimeoutMs: VMMAP_TIMEOUT_MS,
  });
  return () => {
    clearInterval(repeating);
    clearTimeout(first);
  };
}

interface Reading {
  gpuPid: number;
  regions: number;
  threshold: number;
}

async function readRegions(host: GpuHealthHost): Promise<Reading | undefined> {
  const gpuPid = await host.findGpuPid().catch(() => undefined);
  if (gpuPid === undefined) {
    host.log('gpu_health_scan_skip', { reason: 'no_gpu_pid' });
    return undefined;
  }
  const regions = await host.countRegions(gpuPid);
  if (typeof regions === 'number') return { gpuPid, regions, threshold: REGION_THRESHOLD };
  if (regions) host.log('gpu_health_vmmap_timeout', { gpuPid, timeoutMs: VMMAP_TIMEOUT_MS });
  else host.log('gpu_health_scan_skip', { reason: 'vmmap_unparseable', gpuPid });
  return undefined;
}

async function relieve(host: GpuHealthHost, reading: Reading, overCount: number): Promise<void> {
  const hibernated = overCount === 1 ? await Promise.try(host.hibernate).catch(() => []) : [];
  host.log('gpu_health_threshold_exceeded', {
    ...reading,
    confirmTick: overCount,
    confirmTicks: RECOVERY_CONFIRM_TICKS,
    hibernated,
  });
  if (overCount < RECOVERY_CONFIRM_TICKS) return;
  host.log('gpu_health_threshold_confirmed', { ...reading, confirmTicks: overCount });
  host.rebuildViews(`gpu-health: IOAccelerator regions ${reading.regions} > ${REGION_THRESHOLD}`);
}
