// Frees the processes of hidden apps. A hibernated app has no view; its next load starts it afresh.
import { messageOf } from '../../../contracts/message-of.ts';
import type { ViewCompanion } from '../companion.ts';
import { logDiagnostic } from '../journal.ts';
import type { KivoAppViewManager } from '../manager.ts';
import { selectWcvHibernationCandidates } from './hibernation-rules.ts';
import { type PressureSignal, WcvPressureMonitor } from './pressure-monitor.ts';

const MAX_LIVE_VIEWS = 8;
const GRACE_MS = 5_000;
const BUDGET_CHECK_MS = 5_000;

/** How long a hidden app may keep its view, by what is scarce. Hibernation costs its page state. */
const idleLimitsMs = {
  views: Number.POSITIVE_INFINITY,
  processor: 15 * 60_000,
  memory: GRACE_MS,
};

export class Hibernation {
  readonly #manager: KivoAppViewManager;
  readonly #pressure = new WcvPressureMonitor((signals) => this.#handlePressure(signals));
  #budgetTimer: NodeJS.Timeout | undefined;

  constructor(manager: KivoAppViewManager) {
    this.#manager = manager;
  }

  /** Called for each new view. Resources are watched only while there is one. */
  startLifecycleMonitor(): ViewCompanion {
    this.#pressure.start();
    this.#budgetTimer ??= setInterval(
      () => this.#tryPass('timer', 'views'),
      BUDGET_CHECK_MS,
    ).unref();
    return {
      dispose: () => {
        if (this.#manager.listViews().length > 0) return;
        this.#pressure.stop();
        clearInterval(this.#budgetTimer);
        this.#budgetTimer = undefined;
      },
    };
  }

  /** Returns the apps that it hibernated. */
  runLifecycleMaintenance(source: string, scarce: keyof typeof idleLimitsMs): string[] {
    const manager = this.#manager;
    const items = manager.surfaces.listSurfaceStates().map(({ appId, location }) => ({
      appId,
      location,
      hasView: manager.getViewEntry(appId) !== undefined,
    }));
    const now = Date.now();
    const appIds = selectWcvHibernationCandidates(items, {
      now,
      hibernateAfterMs: idleLimitsMs[scarce],
      budgetHibernateAfterMs: GRACE_MS,
      maxLiveViews: MAX_LIVE_VIEWS,
      exemptAppIds: new Set(items.map(({ appId }) => appId).filter((id) => manager.isBusy(id))),
    });
    for (const appId of appIds) {
      manager.destroyView(appId, { kind: 'hibernated', hibernatedAt: now });
      logDiagnostic('wcv_hibernated', { appId, source });
    }
    return appIds;
  }

  #handlePressure(signals: PressureSignal[]): void {
    logDiagnostic('wcv_pressure_detected', { signals });
    const isMemoryLow = signals.some(({ kind }) => kind === 'memory');
    this.#tryPass('pressure', isMemoryLow ? 'memory' : 'processor');
  }

  #tryPass(source: string, scarce: keyof typeof idleLimitsMs): void {
    try {
      this.runLifecycleMaintenance(source, scarce);
    } catch (error) {
      logDiagnostic('wcv_lifecycle_pass_error', { source, error: messageOf(error) });
    }
  }
}
