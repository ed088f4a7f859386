// The page of an app under test: a page as on a journey, whose errors and form submissions are recorded.
import { setTimeout as sleep } from 'node:timers/promises';
import { HELD_BACK, POP_UP_REFUSAL } from '../../contracts/review/trial-errors.ts';
import type { TrialCopyData } from '../app-home/trial-copies.ts';
import type { RuntimePage } from '../app-views/runtime-page.ts';
import { JourneyPage } from '../journeys/journey-page.ts';
import { ThrownErrors } from '../page-debugger/thrown-errors.ts';

/** For downloads and conversions, all of them together. */
const MAX_WORK_MS = 15_000;
const WORK_STEP_MS = 100;

export class TestedPage extends JourneyPage {
  readonly thrown: ThrownErrors;
  readonly consoleErrors: string[] = [];
  /** How often a form has left the page, because its default action isn't prevented. */
  formLoads = 0;
  workedMs = 0;
  readonly #data: TrialCopyData;
  /** The address of the app's own files, as the browser sees it. */
  #folder = '';
  #stopListening = () => {};

  constructor(runtime: RuntimePage, copy: TrialCopyData, signal: AbortSignal | undefined) {
    super(runtime, copy, signal);
    this.#data = copy;
    this.thrown = new ThrownErrors(runtime.page, (url) => url.startsWith(this.#folder));
  }

  /** The app was refused something, or lacks something, that it has outside of a test. */
  get wasHeldBack(): boolean {
    const refusals = [HELD_BACK, POP_UP_REFUSAL];
    return this.#data.lacksData || this.calls.some(({ error = '' }) => refusals.includes(error));
  }

  /** The app has data that its copy lacks, see `openTrialCopy`. */
  get lacksData(): boolean {
    return this.#data.lacksData;
  }

  override async start(now: number): Promise<void> {
    const { page } = this.runtime;
    this.#folder = await page.run<string>("new URL('.', location.href).href");
    const stopReading = page.on('console', ({ level, text }) => {
      if (level === 'error' || level === 'warn') this.consoleErrors.push(text.slice(0, 500));
    });
    const stopFollowing = page.debugger.on('message', ({ method, params }) => {
      const { reason = '' } = (params ?? {}) as { reason?: string };
      if (method === 'Page.frameRequestedNavigation' && reason.startsWith('formSubmission'))
        this.formLoads++;
    });
    this.#stopListening = () => {
      stopReading();
      stopFollowing();
    };
    await this.thrown.start();
    await super.start(now);
  }

  override async stop(): Promise<void> {
    this.#stopListening();
    await this.thrown.stop();
    await super.stop();
  }

  send<T>(method: string, params?: object): Promise<T> {
    return this.runtime.page.debugger.send<T>(method, params);
  }

  /** Follows downloads and conversions to their end. */
  async finishWork(): Promise<void> {
    while (this.workedMs < MAX_WORK_MS && (await this.isAtWork())) {
      const startedAt = performance.now();
      await sleep(WORK_STEP_MS, undefined, { signal: this.signal });
      await this.do('wait', WORK_STEP_MS);
      this.workedMs += performance.now() - startedAt;
    }
  }
}
