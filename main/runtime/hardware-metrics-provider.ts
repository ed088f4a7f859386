// Decides whether the computer is in a state to take on background work.
import { freemem, totalmem } from 'node:os';

export interface HardwareMetrics {
  /** These two describe system memory. */
  vramUsedMB: number;
  vramTotalMB: number;
  thermalState: 'nominal' | 'fair' | 'serious' | 'critical';
  onPower: boolean;
}

type HardwareAdmission =
  | { canStartWake: true; canStartLlmJob: boolean; reason?: 'OOM' }
  | { canStartWake: false; canStartLlmJob: false; reason: 'THERMAL_LIMIT' };

const thermalHoldMs = 30_000;
const lowMemoryMB = 500;
const lowMemoryHoldMs = 5000;

export class HardwareMetricsProvider {
  #hotSince: number | undefined;
  #lowOnMemorySince: number | undefined;

  read(): HardwareMetrics {
    const toMB = (bytes: number) => Math.round(bytes / 2 ** 20);
    const vramTotalMB = Math.max(1, toMB(totalmem()));
    const vramUsedMB = Math.max(0, vramTotalMB - toMB(freemem()));
    return { vramUsedMB, vramTotalMB, thermalState: 'nominal', onPower: true };
  }

  /** Nothing samples in between: a condition lasts from the first admission that saw it. */
  admit(now = Date.now(), metrics = this.read()): HardwareAdmission {
    const isHot = metrics.thermalState === 'serious' || metrics.thermalState === 'critical';
    this.#hotSince = isHot ? (this.#hotSince ?? now) : undefined;
    if (now - (this.#hotSince ?? now) > thermalHoldMs) {
      return { canStartWake: false, canStartLlmJob: false, reason: 'THERMAL_LIMIT' };
    }
    const isLow = metrics.vramTotalMB - metrics.vramUsedMB < lowMemoryMB;
    this.#lowOnMemorySince = isLow ? (this.#lowOnMemorySince ?? now) : undefined;
    if (now - (this.#lowOnMemorySince ?? now) > lowMemoryHoldMs) {
      return { canStartWake: true, canStartLlmJob: false, reason: 'OOM' };
    }
    return { canStartWake: true, canStartLlmJob: true };
  }
}
