// Frees the processes of hidden apps. A hibernated app has no view. Its next load starts it afresh,
// with what the user had typed.
import { messageOf } from '../../../contracts/message-of.ts';
import type { ViewCompanion } from '../companion.ts';
import { logDiagnostic } from '../journal.ts';
import { readKeptState } from '../loading/kept-state.ts';
import type { KivoAppViewManager } from '../manager.ts';
import type { AppViewEntry } from '../view-entry.ts';
import { selectWcvHibernationCandidates, type WcvLifecycleItem } from './hibernation-rules.ts';
import { type PressureSignal, WcvPressureMonitor } from './pressure-monitor.ts';

const MAX_LIVE_VIEWS = 8;
const GRACE_MS = 5_000;
const BUDGET_CHECK_MS = 5_000;

/** How long a hidden app may keep its view, by what is scarce. Hibernation costs its script state. */
const idleLimitsMs = {
  views: Number.POSITIVE_INFINITY,
  // An idle page uses none, and one that runs a timer must go on.
  processor: Number.POSITIVE_INFINITY,
  memory: 30_000,
};

export class Hibernation {
  readonly #manager: KivoAppViewManager;
  readonly #pressure = new WcvPressureMonitor((signals) => this.#handlePressure(signals));
  readonly #wokenPages = new WeakSet<AppViewEntry>();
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

  /**
   * For a page that was loaded only to do background work. It goes once that is done, unless the user
   * has opened it, and never takes the place of one that the user has left open.
   */
  endAfterWork(entry: AppViewEntry): void {
    this.#wokenPages.add(entry);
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
      if (state) manager.loader.keptStates.set(appId, state);
      logDiagnostic('wcv_hibernated', { appId, source });
    }
    return hibernated.map(({ appId }) => appId);
  }

  #selectApps(scarce: keyof typeof idleLimitsMs): string[] {
    const manager = this.#manager;
    const woken: string[] = [];
    const items: WcvLifecycleItem[] = [];
    for (const { appId, location } of manager.surfaces.listSurfaceStates()) {
      const entry = manager.getViewEntry(appId);
      const isWoken = entry && location.kind === 'headless' && this.#wokenPages.has(entry);
      if (!isWoken) items.push({ appId, location, hasView: entry !== undefined });
      else if (!manager.isBusy(appId)) woken.push(appId);
    }
    const others = selectWcvHibernationCandidates(items, {
      now: Date.now(),
      hibernateAfterMs: idleLimitsMs[scarce],
      budgetHibernateAfterMs: GRACE_MS,
      maxLiveViews: MAX_LIVE_VIEWS,
      exemptAppIds: new Set(items.map(({ appId }) => appId).filter((id) => manager.isBusy(id))),
    });
    return [...woken, ...others];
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
