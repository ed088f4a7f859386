// Frees the processes of hidden apps. A hibernated app has no view. Its next load starts it afresh,
// with what the user had typed.
import { messageOf } from '../../../contracts/message-of.ts';
import type { ViewCompanion } from '../companion.ts';
import { logDiagnostic } from '../journal.ts';
import { readKeptState } from '../loading/kept-state.ts';
import type { KivoAppViewManager } from '../manager.ts';
import { selectWcvHibernationCandidates } from './hibernation-rules.ts';
import { type PressureSignal, WcvPressureMonitor } from './pressure-monitor.ts';

const MAX_LIVE_VIEWS = 8;
const GRACE_MS = 5_000;
const BUDGET_CHECK_MS = 5_000;

/** How long a hidden app may keep its view, by what is scarce. Hibernation costs its script state. */
const idleLimitsMs = {
  views: Number.POSITIVE_INFINITY,
  processor: 15 * 60_000,
  memory: 30_000,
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
      () => void this.#tryPass('timer', 'views'),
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
  async runLifecycleMaintenance(
    source: string,
    scarce: keyof typeof idleLimitsMs,
  ): Promise<string[]> {
    const manager = this.#manager;
    const entries = this.#selectApps(scarce).flatMap((appId) => manager.getViewEntry(appId) ?? []);
    const states = await Promise.all(entries.map(readKeptState));
    // The user may have returned to an app meanwhile.
    const stillIdle = this.#selectApps(scarce);
    const hibernated = entries.filter(
      (entry) => manager.isCurrent(entry) && stillIdle.includes(entry.appId),
    );
    for (const entry of hibernated) {
      const { appId } = entry;
      const state = states[entries.indexOf(entry)];
      manager.destroyView(appId, { kind: 'hibernated', hibernatedAt: Date.now() });
      if (state) manager.loader.keepState(appId, state);
      logDiagnostic('wcv_hibernated', { appId, source });
    }
    return hibernated.map(({ appId }) => appId);
  }

  #selectApps(scarce: keyof typeof idleLimitsMs): string[] {
    const manager = this.#manager;
    const items = manager.surfaces.listSurfaceStates().map(({ appId, location }) => ({
      appId,
      location,
      hasView: manager.getViewEntry(appId) !== undefined,
    }));
    return selectWcvHibernationCandidates(items, {
      now: Date.now(),
      hibernateAfterMs: idleLimitsMs[scarce],
      budgetHibernateAfterMs: GRACE_MS,
      maxLiveViews: MAX_LIVE_VIEWS,
      exemptAppIds: new Set(items.map(({ appId }) => appId).filter((id) => manager.isBusy(id))),
    });
  }

  #handlePressure(signals: PressureSignal[]): void {
    logDiagnostic('wcv_pressure_detected', { signals });
    const isMemoryLow = signals.some(({ kind }) => kind === 'memory');
    void this.#tryPass('pressure', isMemoryLow ? 'memory' : 'processor');
  }

  async #tryPass(source: string, scarce: keyof typeof idleLimitsMs): Promise<void> {
    try {
      await this.runLifecycleMaintenance(source, scarce);
    } catch (error) {
      logDiagnostic('wcv_lifecycle_pass_error', { source, error: messageOf(error) });
    }
  }
}
