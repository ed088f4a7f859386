// Plays the steps of a simulation against an app's live page, one simulation per page at a time.
import { callSource } from '@kivostrell/desktop-runtime';
import type {
  SimulateOptions,
  SimulateRequest,
  SimulateResult,
  SimulateStep,
  StepEvidence,
  StepResult,
} from '../../../contracts/debug/simulate.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { markUnattended } from '../../app-access/unattended.ts';
import type { AppViewEntry } from '../../app-views/view-entry.ts';
import { withBrowserTabQueue } from '../../page-debugger/tab-queue.ts';
import { clampInt, clampMs } from '../limits.ts';
import { type LivePage, PageTimeout, withLivePage } from '../page/live-page.ts';
import { getOrCreateRunStore, newRunId } from '../runs.ts';
import { InputDevice } from './input-device.ts';
import { StepFailure } from './step-failure.ts';
import { StepRunner } from './step-runner.ts';
import { inTypingPause } from './user-typing.ts';

const MAX_STEPS = 500;
const DEFAULT_TIMEOUT_MS = 30_000;
/** Lets the handlers that a step has started run before its errors are read. */
const NEXT_TASK = 'new Promise((resolve) => setTimeout(resolve, 16))';

export function runSimulation(
  entry: AppViewEntry,
  { steps, options }: SimulateRequest,
): Promise<SimulateResult> {
  return withBrowserTabQueue(`simulate:${entry.page.id}`, () =>
    withLivePage(entry, (live) => new SimulateDriver(live, options ?? {}).run(steps)),
  );
}

class SimulateDriver {
  readonly #live: LivePage;
  readonly #options: SimulateOptions;
  readonly #input: InputDevice;
  readonly #runId = newRunId();
  readonly #dismissedDialogs: string[] = [];
  /** A page that hung or showed a dialog before the run is left alone. */
  #hasResponded = false;

  constructor(live: LivePage, options: SimulateOptions) {
    this.#live = live;
    this.#options = options;
    this.#input = new InputDevice(
      live,
      performance.now() + clampMs(options.timeout_ms, DEFAULT_TIMEOUT_MS),
    );
  }

  async run(steps: SimulateStep[]): Promise<SimulateResult> {
    const { appId, page } = this.#live.entry;
    const cleanUps = [markUnattended(appId)];
    if (this.#options.abort_on_dialog !== false)
      cleanUps.push(page.dismissDialogs((message) => this.#dismissedDialogs.push(message)));
    try {
      await this.#preparePage();
      return await this.#runSteps(
        steps.slice(0, clampInt(this.#options.max_steps, MAX_STEPS, 1, MAX_STEPS)),
      );
    } finally {
      // Not awaited, as the page may hang. The debugger may have other users and stay attached.
      this.#setEmulation(false).catch(() => {});
      for (const cleanUp of cleanUps) cleanUp();
    }
  }

  async #preparePage(): Promise<void> {
    this.#hasResponded = await this.#live.isResponding(this.#input.remainingMs);
    await Promise.all([
      this.#input.send('Page.enable', {}),
      this.#input.limit(() => this.#setEmulation(true)),
    ]).catch(() => {});
  }

  /** A page without the focus fires no focus, blur or change events. */
  #setEmulation(enabled: boolean): Promise<unknown> {
    return Promise.all([
      this.#live.session.send('Emulation.setFocusEmulationEnabled', { enabled }),
      this.#live.session.send('Page.setInterceptFileChooserDialog', { enabled }),
    ]);
  }

  async #runSteps(steps: SimulateStep[]): Promise<SimulateResult> {
    const results: StepResult[] = [];
    let ranCount = 0;
    for (const [index, step] of steps.entries()) {
      const identity = { step_id: step?.step_id ?? `step_${index}`, type: step?.type };
      const obstacle = this.#findObstacle();
      if (!obstacle) ranCount++;
      const outcome = obstacle
        ? { ok: false, duration_ms: 0, error: obstacle.detail }
        : await this.#runStep(step ?? {}, index === steps.length - 1);
      results.push({ ...identity, ...outcome });
      if (!outcome.ok) break;
    }
    const ok = results.every((result) => result.ok);
    const { timeline, har } = this.#options.collect ?? {};
    const artifactsRef =
      timeline || har
        ? await this.#live.storeArtifacts(getOrCreateRunStore(this.#runId), {
            timeline,
            requests: har,
          })
        : undefined;
    return {
      ok,
      run_id: this.#runId,
      action_seq_end: ranCount,
      ...(!ok && { failedAtStep: results.length - 1 }),
      steps: results,
      ...(artifactsRef && { artifacts_ref: artifactsRef }),
    };
  }

  #findObstacle(): StepFailure | undefined {
    if (this.#live.entry.page.isDestroyed) return detached('WebContents was destroyed mid-run');
    return this.#input.remainingMs > 0 ? undefined : timedOut('Global timeout exceeded');
  }

  async #runStep(
    step: SimulateStep,
    isLast: boolean,
  ): Promise<Omit<StepResult, 'step_id' | 'type'>> {
    const { screenshot, hit_test } = this.#options.collect ?? {};
    const before = screenshot === 'per_step' ? await this.#screenshot() : undefined;
    const runner = new StepRunner(this.#live.entry.appId, this.#input);
    const startedAt = Date.now();
    let failure: StepFailure | undefined;
    let pageErrors: string[] = [];
    try {
      const work = () => this.#guardNavigation(() => runner.run(step));
      const isWatching = step.type === 'wait' || step.type === 'assert';
      await (isWatching ? work() : inTypingPause(this.#live.entry.page, work));
      pageErrors = await this.#readErrorsSince(startedAt);
    } catch (error) {
      failure = await this.#recoverFrom(error);
    }
    const duration_ms = Date.now() - startedAt;

    const wantsScreenshot =
      screenshot === 'per_step' || (failure ? screenshot : screenshot === 'always' && isLast);
    const after = wantsScreenshot ? await this.#screenshot() : undefined;
    const dialogs = this.#dismissedDialogs.splice(0).slice(0, 10);
    const evidence: StepEvidence = {
      ...this.#live.redact({
        ...runner.evidence,
        ...(hit_test && runner.hitTest && { hit_test: runner.hitTest }),
        ...(dialogs.length > 0 && { dismissed_dialogs: dialogs }),
        ...(pageErrors.length > 0 && { page_errors: pageErrors }),
      }),
      ...(before && { screenshot_before: before }),
      ...(after && { screenshot_after: after }),
    };
    const error = this.#live.redact(failure?.detail ?? runner.warning);
    return {
      ok: !failure,
      duration_ms,
      ...(error && { error }),
      ...(Object.keys(evidence).length > 0 && { evidence }),
    };
  }

  async #guardNavigation(runStep: () => Promise<void>): Promise<void> {
    if (this.#options.abort_on_navigate) await this.#input.run(callSource(blockNavigation, true));
    try {
      await runStep();
    } finally {
      if (this.#options.abort_on_navigate)
        this.#live.run(callSource(blockNavigation, false)).catch(() => {});
    }
  }

  async #readErrorsSince(time: number): Promise<string[]> {
    const script = `${NEXT_TASK}.then(() => __kivostrell_errors().filter(({ ts }) => ts >= ${time}).slice(0, 10).map(({ msg }) => msg))`;
    return this.#input.run<string[]>(script).catch((error) => {
      if (error instanceof PageTimeout) throw error;
      return []; // The step has navigated.
    });
  }

  /** After a timeout, ends what the step has started, so that the page serves the next request. */
  async #recoverFrom(error: unknown): Promise<StepFailure> {
    if (error instanceof StepFailure) return error;
    if (!(error instanceof PageTimeout)) return detached(messageOf(error));
    if (this.#hasResponded) {
      this.#live.session.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {});
      await this.#live.interrupt();
    }
    return timedOut('Global timeout exceeded during the step');
  }

  #screenshot() {
    return this.#live.screenshot(getOrCreateRunStore(this.#runId)).catch(() => undefined);
  }
}

const timedOut = (msg: string) =>
  new StepFailure(
    'STEP_TIMEOUT',
    msg,
    'Look for an endless loop or an open dialog, or raise timeout_ms',
  );
const detached = (msg: string) =>
  new StepFailure('CDP_DETACHED', msg, 'Check that the app is still open, then try again');

/** Runs in the page. Stopping a load that has begun would come too late for local files. */
function blockNavigation(isBlocked: boolean): void {
  const key = Symbol.for('kivostrell.navigationBlock');
  Reflect.get(window, key)?.abort();
  if (!isBlocked) return;
  const controller = new AbortController();
  Reflect.set(window, key, controller);
  const cancel = (event: Event & { destination: { sameDocument: boolean } }) => {
    if (!event.destination.sameDocument) event.preventDefault();
  };
  Reflect.get(window, 'navigation').addEventListener('navigate', cancel, {
    signal: controller.signal,
  });
}
