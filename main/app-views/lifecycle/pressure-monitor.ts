// Notices when the program keeps the processor or the GPU busy, or the machine runs out of memory.
import type { ProcessInfo } from '@kivostrell/desktop-runtime/interface';
import { messageOf } from '../../../contracts/message-of.ts';
import { readAvailableMemoryRatio } from './available-memory.ts';
import { readProcessMetrics, sumCpu } from './process-metrics.ts';

export interface PressureSignal {
  kind: 'cpu' | 'gpu' | 'memory';
  value: number;
  threshold: number;
  /** The value is the window's median, not the newest sample. */
  median?: true;
}

interface PressureMonitorOptions {
  /** In percent of one processor. */
  cpuThreshold: number;
  gpuThreshold: number;
  memFreeRatio: number;
  sampleIntervalMs: number;
  windowSize: number;
  memFreeRatioProvider(): number;
  readProcesses(): Promise<ProcessInfo[]>;
}

const DEFAULT_OPTIONS: PressureMonitorOptions = {
  cpuThreshold: 80,
  gpuThreshold: 80,
  memFreeRatio: 0.1,
  sampleIntervalMs: 1_000,
  windowSize: 5,
  memFreeRatioProvider: readAvailableMemoryRatio,
  readProcesses: () => readProcessMetrics({ skipsMemory: true }),
};

const EMIT_THROTTLE_MS = 5_000;

export class WcvPressureMonitor {
  readonly #onPressure: (signals: PressureSignal[]) => void;
  readonly #options: PressureMonitorOptions;
  #samples: { cpu: number; gpu: number }[] = [];
  #timer: NodeJS.Timeout | undefined;
  #lastEmittedAt = 0;

  constructor(
    onPressure: (signals: PressureSignal[]) => void,
    options: Partial<PressureMonitorOptions> = {},
  ) {
    this.#onPressure = onPressure;
    this.#options = { ...DEFAULT_OPTIONS, ...options };
  }

  start(): void {
    this.#timer ??= setInterval(() => this.#tick(), this.#options.sampleIntervalMs).unref();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
    this.#samples = [];
  }

  async #tick(): Promise<void> {
    const { readProcesses, windowSize } = this.#options;
    const processes = await readProcesses().catch((error) => {
      console.warn('[wcv-pressure] reading process metrics failed:', messageOf(error));
      return [];
    });
    if (!this.#timer) return;
    this.#samples = [...this.#samples, sumCpu(processes)].slice(-windowSize);
    if (this.#samples.length < windowSize) return;
    const signals = this.#findSignals();
    const sinceLastMs = Math.abs(Date.now() - this.#lastEmittedAt);
    if (signals.length === 0 || sinceLastMs < EMIT_THROTTLE_MS) return;
    this.#lastEmittedAt = Date.now();
    this.#onPressure(signals);
  }

  #findSignals(): PressureSignal[] {
    const signals: PressureSignal[] = [];
    for (const kind of ['cpu', 'gpu'] as const) {
      const value = median(this.#samples.map((sample) => sample[kind]));
      const threshold = this.#options[`${kind}Threshold`];
      if (value >= threshold) signals.push({ kind, value, threshold, median: true });
    }
    const value = this.#options.memFreeRatioProvider();
    const threshold = this.#options.memFreeRatio;
    if (Number.isFinite(value) && value < threshold)
      signals.push({ kind: 'memory', value, threshold });
    return signals;
  }
}

function median(values: readonly number[]): number {
  const sorted = values.toSorted((a, b) => a - b);
  const middle = (sorted.length - 1) / 2;
  return ((sorted[Math.floor(middle)] ?? 0) + (sorted[Math.ceil(middle)] ?? 0)) / 2;
}
