// Frees the processes of hidden apps. A hibernated app has no view. Its next load starts it afresh,
// with what the user had typed.
import { messageOf } from '../../../contracts/message-of.ts';
import { nameOfApp } from '../../app-home/app-name.ts';
import { getDesktop } from '../../core/desktop.ts';
import { readMainWindowLocale } from '../../core/page-locale.ts';
import type { ViewCompanion } from '../companion.ts';
import { logDiagnostic } from '../journal.ts';
import { readKeptState } from '../loading/kept-state.ts';
import type { KivoAppViewManager } from '../manager.ts';
import { showApp } from '../show-app.ts';
import type { AppViewEntry } from '../view-entry.ts';
import { selectWcvHibernationCandidates, type WcvLifecycleItem } from './hibernation-rules.ts';
import { isPageAtWork } from './page-work.ts';
import { type PressureSignal, WcvPressureMonitor } from './pressure-monitor.ts';

const CHECK_MS = 5_000;
/** How long a hidden app keeps its view while memory is scarce. Hibernation costs its script state. */
const IDLE_LIMIT_MS = 30_000;

export class Hibernation {
  readonly #manager: KivoAppViewManager;
  readonly #pressure = new WcvPressureMonitor((signals) => this.#handlePressure(signals));
  readonly #wokenPages = new WeakSet<AppViewEntry>();
  #timer: NodeJS.Timeout | undefined;

  constructor(manager: KivoAppViewManager) {
    this.#manager = manager;
  }

  /** Called for each new view. Resources are watched only while there is one. */
  startLifecycleMonitor(): ViewCompanion {
    this.#pressure.start();
    this.#timer ??= setInterval(() => void this.#tryPass('timer', false), CHECK_MS).unref();
    return {
      dispose: () => {
        if (this.#manager.listViews().length > 0) return;
        this.#pressure.stop();
        clearInterval(this.#timer);
        this.#timer = undefined;
      },
    };
  }

  /**
   * For a page that was loaded only to do background work. It goes once that is done, unless the user
   * has opened it.
   */
  endAfterWork(entry: AppViewEntry): void {
    this.#wokenPages.add(entry);
  }

  /** Returns the apps that it hibernated. Only scarce memory ends what the user has left open. */
  async runLifecycleMaintenance(source: string, isMemoryScarce: boolean): Promise<string[]> {
    const manager = this.#manager;
    const working = isMemoryScarce ? await this.#findPagesAtWork() : new Set<string>();
    const select = () => [
      ...this.#listFinishedWakes(),
      ...(isMemoryScarce ? this.#chooseHidden(working) : []),
    ];
    const entries = select().flatMap((appId) => manager.getViewEntry(appId) ?? []);
    const states = await Promise.all(entries.map(readKeptState));
    // The user may have returned to an app meanwhile.
    const stillIdle = select();
    const hibernated = entries.filter(
      (entry) => manager.isCurrent(entry) && stillIdle.includes(entry.appId),
    );
    for (const entry of hibernated) {
      const { appId } = entry;
      const state = states[entries.indexOf(entry)];
      manager.destroyView(appId, { kind: 'hibernated', hibernatedAt: Date.now() });
      if (state) manager.loader.keptStates.set(appId, state);
      logDiagnostic('wcv_hibernated', { appId, source });
      if (working.has(appId)) void reportInterruption(appId);
    }
    return hibernated.map(({ appId }) => appId);
  }

  /** A page at work goes only when no other is left, and each pass sees whether one was enough. */
  #chooseHidden(working: ReadonlySet<string>): string[] {
    return this.#listHidden(0, working).length > 0
      ? this.#listHidden(IDLE_LIMIT_MS, working)
      : this.#listHidden(IDLE_LIMIT_MS).slice(0, 1);
  }

  async #findPagesAtWork(): Promise<Set<string>> {
    const entries = this.#listHidden(0).flatMap((appId) => this.#manager.getViewEntry(appId) ?? []);
    const areAtWork = await Promise.all(entries.map(({ page }) => isPageAtWork(page)));
    return new Set(entries.filter((_, index) => areAtWork[index]).map(({ appId }) => appId));
  }

  #listFinishedWakes(): string[] {
    const manager = this.#manager;
    return manager.listViews().flatMap((entry) => {
      const { appId } = entry;
      const isHeadless = manager.surfaces.locationOf(appId)?.kind === 'headless';
      return isHeadless && this.#wokenPages.has(entry) && !manager.isBusy(appId) ? [appId] : [];
    });
  }

  /** The longest hidden first. */
  #listHidden(hibernateAfterMs: number, exempt?: ReadonlySet<string>): string[] {
    const manager = this.#manager;
    const items: WcvLifecycleItem[] = manager.surfaces
      .listSurfaceStates()
      .map(({ appId, location }) => ({ appId, location, hasView: !!manager.getViewEntry(appId) }));
    const ids = items.map(({ appId }) => appId);
    return selectWcvHibernationCandidates(items, {
      now: Date.now(),
      hibernateAfterMs,
      maxLiveViews: Number.POSITIVE_INFINITY,
      exemptAppIds: new Set(ids.filter((id) => exempt?.has(id) || manager.isBusy(id))),
    });
  }

  #handlePressure(signals: PressureSignal[]): void {
    logDiagnostic('wcv_pressure_detected', { signals });
    void this.#tryPass(
      'pressure',
      signals.some(({ kind }) => kind === 'memory'),
    );
  }

  async #tryPass(source: string, isMemoryScarce: boolean): Promise<void> {
    try {
      await this.runLifecycleMaintenance(source, isMemoryScarce);
    } catch (error) {
      logDiagnostic('wcv_lifecycle_pass_error', { source, error: messageOf(error) });
    }
  }
}

const interruptionTexts = {
  en: (name: string) => ({
    title: `${name} was closed`,
    body: 'Memory ran out while it was still at work. Open it again to go on.',
  }),
  zh: (name: string) => ({
    title: `${name} 已被关闭`,
    body: '它仍在运行，但内存不足。重新打开即可继续。',
  }),
};

async function reportInterruption(appId: string): Promise<void> {
  const locale = await readMainWindowLocale();
  const onClick = () => void showApp(appId).catch(() => {});
  getDesktop().notify({ ...interruptionTexts[locale](nameOfApp(appId, locale)), onClick });
}
