// Rebuilds the view of an app that crashed or hung, a bounded number of times.
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { AppCrashNotice, AppSurfaceState } from '../../../contracts/ipc/app-view.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { getDesktop } from '../../core/desktop.ts';
import { pushToShell } from '../../ipc/push.ts';
import { partitionIdOf } from '../app-manifest.ts';
import { logDiagnostic } from '../journal.ts';
import { readThumbnailDataUrl } from '../lifecycle/thumbnails.ts';
import { readKeptState } from '../loading/kept-state.ts';
import type { KivoAppViewManager } from '../manager.ts';
import type { AppViewEntry } from '../view-entry.ts';

type Loss = Omit<AppCrashNotice, 'thumbnailDataUrl'>;

/** One recovery. It stops at its next step once its token is no longer the app's current one. */
interface Attempt extends Loss {
  attempt: number;
  token: number;
}

const MAX_ATTEMPTS = 3;
/** Losses longer ago than this don't count against an app. */
const ATTEMPT_WINDOW_MS = 5 * 60_000;
const PAINT_CONFIRM_MS = 2_500;
const GPU_STORM_THRESHOLD = 60;

export class Recovery {
  readonly #manager: KivoAppViewManager;
  readonly #tokens = new Map<string, number>();
  readonly #lossTimes = new Map<string, number[]>();
  /** Apps that share a partition stall each other when they start together. */
  readonly #partitionLoads = new Map<string, Promise<void>>();
  #lastToken = 0;
  #gpuRecoveries = 0;

  constructor(manager: KivoAppViewManager) {
    this.#manager = manager;
  }

  recover(loss: Loss): void {
    // Not the time of day: after the clock was set back, losses of long ago would use up the attempts.
    const now = performance.now();
    const earlier = this.#lossTimes.get(loss.appId) ?? [];
    const times = [...earlier.filter((time) => now - time < ATTEMPT_WINDOW_MS), now];
    this.#lossTimes.set(loss.appId, times);
    this.#dispatch(loss, times.length);
  }

  /** After the GPU process was lost. That is no app's fault, so it uses up no attempts. */
  recoverAll(reason: string): void {
    if (++this.#gpuRecoveries === GPU_STORM_THRESHOLD) {
      const count = this.#gpuRecoveries;
      logDiagnostic('gpu_recovery_storm_detected', { count, action: 'diagnostic_only' });
    }
    for (const entry of this.#manager.listViews()) void this.#recoverWithState(entry, reason);
  }

  /** The page itself still runs. One that is loading is replaced at once. */
  async #recoverWithState(entry: AppViewEntry, reason: string): Promise<void> {
    const { appId } = entry;
    const state = entry.source === undefined ? undefined : await readKeptState(entry);
    if (!this.#manager.isCurrent(entry)) return;
    if (state) this.#manager.loader.keptStates.set(appId, state);
    this.#dispatch({ appId, reason, exitCode: 0 }, 1);
  }

  /** The app was closed on purpose. */
  cancel(appId: string): void {
    this.#tokens.delete(appId);
    this.#lossTimes.delete(appId);
  }

  #dispatch(loss: Loss, attempt: number): void {
    const { appId } = loss;
    const manager = this.#manager;
    const before = manager.surfaces.getSurfaceState(appId);
    manager.discardView(appId);
    if (!before || manager.parentWindow.isDestroyed || getDesktop().isQuitting) return;
    const run = { ...loss, attempt, token: ++this.#lastToken };
    this.#tokens.set(appId, run.token);
    this.#run(run, before)
      .catch((error) => this.#fail(run, error))
      .finally(() => this.#isCurrent(run) && this.#tokens.delete(appId));
  }

  async #run(run: Attempt, before: AppSurfaceState): Promise<void> {
    // Let the dead view's callbacks run before it is built again.
    await nextTurn();
    if (!this.#isCurrent(run)) return log('main_recover_abandoned', run);
    const { token: _token, ...notice } = run;
    if (run.attempt > MAX_ATTEMPTS) {
      log('main_recover_given_up', run);
      // The user's own reload starts a new series.
      this.#lossTimes.delete(run.appId);
      return this.#reportCrash(run, run.reason);
    }
    // The last try of a visible app goes through the shell, which loads it from its own records.
    if (run.attempt === MAX_ATTEMPTS && before.location.kind === 'main-slot') {
      log('shell_recover_requested', run);
      const thumbnailDataUrl = await readThumbnailDataUrl(run.appId);
      return pushToShell('kivo:app-auto-recover', { ...notice, thumbnailDataUrl });
    }
    await this.#rebuild(run, before);
  }

  async #rebuild(run: Attempt, before: AppSurfaceState): Promise<void> {
    const { appId } = run;
    const manager = this.#manager;
    const hadOtherLoad = manager.loader.isLoading(appId);
    await manager.loader.whenIdle(appId);
    if (!this.#isCurrent(run)) return;
    if (manager.getViewEntry(appId)) {
      const cause = hadOtherLoad ? 'external_load' : 'view_recreated';
      return log(`main_recover_abandoned_${cause}`, run, { shown: this.#showIfWanted(appId) });
    }

    await this.#load(run, before);
    if (!this.#isCurrent(run)) return log('main_recover_abandoned_after_load', run);
    const wasActive = before.location.kind === 'main-slot';
    const entry = manager.getViewEntry(appId);
    if (!entry) {
      log('main_recover_missing_view_after_load', run);
      const reason = `Main recovery load produced no live view (${run.reason})`;
      return wasActive ? this.#reportCrash(run, reason) : undefined;
    }

    const shown = this.#showIfWanted(appId);
    // A headless view would neither be adopted by the shell nor hibernated.
    const isHeadless = manager.surfaces.locationOf(appId)?.kind === 'headless';
    if (isHeadless && before.location.kind !== 'headless') manager.surfaces.suspend(appId);
    const viewLiveAfterShow = manager.isCurrent(entry);
    const recoveredWebContentsId = entry.page.id;
    log('main_recover_done', run, { wasActive, shown, viewLiveAfterShow, recoveredWebContentsId });
    if (shown) {
      manager.paint.waitForVisiblePaint(appId, PAINT_CONFIRM_MS).then(
        (result) => log('main_recover_paint_confirm', run, { ...result }),
        () => {},
      );
    } else if (wasActive && this.#isWanted(appId)) {
      const showFailureReason = manager.surfaces.showFailureReasonOf(appId);
      log('main_recover_show_failed', run, { viewLiveAfterShow, showFailureReason });
      await this.#reportCrash(
        run,
        `Main recovery show failed: ${showFailureReason} (${run.reason})`,
      );
    }
  }

  #load(run: Attempt, { appId, appRevision }: AppSurfaceState): Promise<void> {
    const load = async () => {
      if (this.#isCurrent(run)) await this.#manager.loadApp({ appId, appRevision });
    };
    const partitionId = partitionIdOf(this.#manager.getManifest(appId));
    if (!partitionId) return load();
    const loading = (this.#partitionLoads.get(partitionId) ?? Promise.resolve()).then(load, load);
    this.#partitionLoads.set(partitionId, loading);
    return loading;
  }

  /** The user may have left the app meanwhile. */
  #isWanted(appId: string): boolean {
    return this.#manager.surfaces.intent.appId === appId;
  }

  #showIfWanted(appId: string): boolean {
    return this.#isWanted(appId) && this.#manager.surfaces.showView(appId);
  }

  async #fail(run: Attempt, error: unknown): Promise<void> {
    const currentToken = this.#tokens.get(run.appId);
    log('main_recover_failed', run, { currentToken, error: messageOf(error) });
    if (!this.#isCurrent(run)) return;
    this.#manager.invalidateAppLoadCache(run.appId);
    await this.#reportCrash(run, `Main recovery failed: ${messageOf(error)}`);
  }

  async #reportCrash({ appId, exitCode }: Loss, reason: string): Promise<void> {
    const thumbnailDataUrl = await readThumbnailDataUrl(appId);
    pushToShell('kivo:app-crashed', { appId, reason, exitCode, thumbnailDataUrl });
  }

  #isCurrent({ appId, token }: Attempt): boolean {
    return this.#tokens.get(appId) === token;
  }
}

function log(type: string, run: Attempt, fields?: Record<string, unknown>): void {
  logDiagnostic(type, { ...run, ...fields });
}
