// Admits each wake of an app, records it, and hands it to the app's page.
import { randomUUID } from 'node:crypto';
import type { WakeEvent } from '../../contracts/app-bridge/page-messages.ts';
import type { HardwareMetricsProvider } from './hardware-metrics-provider.ts';
import type { RecursionFuse } from './recursion-fuse.ts';
import type { RuntimeRecords } from './runtime-records.ts';

type RuntimeWakeDispatchInput = Omit<WakeEvent, 'eventId' | 'decisionId' | 'runId' | 'createdAt'>;

/** `ok` only says that the wake was admitted. */
type RuntimeWakeDispatchResult =
  | { ok: true; delivered: boolean; event: WakeEvent; runId: string }
  | { ok: false; delivered: false; rejectReason: 'THERMAL_LIMIT' | 'RECURSION_FUSE' };

interface RuntimeWakeManagerOptions {
  /** True if the page received the wake. */
  deliver(appId: string, event: WakeEvent): boolean | Promise<boolean>;
  records: RuntimeRecords;
  fuse: RecursionFuse;
  hardware: HardwareMetricsProvider;
}

export class RuntimeWakeManager {
  readonly #options: RuntimeWakeManagerOptions;

  constructor(options: RuntimeWakeManagerOptions) {
    this.#options = options;
  }

  /** Rejects if the delivery does; the run then stays pending, without a finish time. */
  async dispatchWake(input: RuntimeWakeDispatchInput): Promise<RuntimeWakeDispatchResult> {
    const { deliver, records, fuse } = this.#options;
    const { appId, chainId, jobId, reason } = input;
    const budget = this.#admitRuntimeBudget(input);
    if (!budget.ok) return { ok: false, delivered: false, rejectReason: budget.rejectReason };
    const chain = fuse.admit({ appId, chainId, kind: 'job' });
    if (!chain.ok) return { ok: false, delivered: false, rejectReason: chain.rejectReason };

    const { decisionId } = budget;
    const eventId = randomUUID();
    const { runId } = records.startRun({
      appId,
      ...(jobId && { jobId }),
      wakeEventId: eventId,
      wakeReason: reason,
      decisionId,
    });
    const event = { ...input, eventId, decisionId, runId, createdAt: new Date().toISOString() };
    const delivered = await deliver(appId, event);
    records.finishRun(runId, delivered ? 'completed' : 'pending');
    return { ok: true, delivered, event, runId };
  }

  #admitRuntimeBudget({ appId, source }: RuntimeWakeDispatchInput) {
    const { records } = this.#options;
    const hardware = this.#options.hardware.admit();
    if (!hardware.canStartWake) {
      records.createDecision({
        appId,
        plane: 'control',
        policyVersion: 'runtime-v2.3-hardware-admission',
        verdict: 'deny',
        rejectReason: hardware.reason,
        inputs: { appId, source, hardware },
      });
      return { ok: false, rejectReason: hardware.reason } as const;
    }
    const { decisionId } = records.createDecision({
      appId,
      plane: 'control',
      policyVersion: 'runtime-v2.3-soft-budget',
      verdict: 'allow',
      inputs: { appId, source },
    });
    return { ok: true, decisionId } as const;
  }
}
