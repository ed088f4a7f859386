// The page of an app under test: loads it with the test's kit and a debugger, and waits until it rests.
import { setTimeout as sleep } from 'node:timers/promises';
import { callSource } from '@kivostrell/desktop-runtime';
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import { messageOf } from '../../contracts/message-of.ts';
import { HELD_BACK, POP_UP_REFUSAL } from '../../contracts/review/trial-errors.ts';
import { type WatchedCall, watchCalls } from '../app-bridge/call-watch.ts';
import { findTrialCopy } from '../app-home/trial-copies.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import type { RuntimePage } from '../app-views/runtime-page.ts';
import { ThrownErrors } from '../page-debugger/thrown-errors.ts';
import { installPageKit, type PageKit } from './page-kit.ts';

const KIT = '__kivostrellTest';
/** The longest wait for one reaction of the app. Most take a fraction of it. */
const MAX_REST_MS = 2_500;
/** For an app that says that it is at work, such as a converter; for all of the test together. */
const MAX_WORK_MS = 15_000;
/** Only an endless loop takes that long, even on a busy machine. */
const ANSWER_TIMEOUT_MS = 15_000;
const LOAD_TIMEOUT_MS = 20_000;
const POLL_MS = 20;

/** The kit's own, see `overtakeNone`. */
const KIT_CALL = 'system.getThemeMode';

async function whenLoaded(page: Page): Promise<void> {
  const end = performance.now() + LOAD_TIMEOUT_MS;
  do await sleep(POLL_MS);
  while (page.isLoading && !page.isDestroyed && performance.now() < end);
}

export class PageHangs extends Error {}

export class TestedPage {
  readonly runtime: RuntimePage;
  readonly thrown: ThrownErrors;
  readonly consoleErrors: string[] = [];
  readonly #signal: AbortSignal | undefined;
  #workAllowanceMs = MAX_WORK_MS;
  /** How often a form has left the page, because its default action isn't prevented. */
  formLoads = 0;
  #stopFollowing = () => {};
  #stopListening = () => {};
  /** The address of the app's own files, as the browser sees it. */
  #folder = '';
  readonly #calls: { calls: readonly WatchedCall[]; stop(): void };

  constructor(runtime: RuntimePage, signal?: AbortSignal) {
    this.runtime = runtime;
    this.#signal = signal;
    this.#calls = watchCalls(runtime.dataId);
    this.thrown = new ThrownErrors(runtime.page, (url) => url.startsWith(this.#folder));
  }

  get calls(): readonly WatchedCall[] {
    return this.#calls.calls.filter(({ action }) => action !== KIT_CALL);
  }

  /** The app has data that its copy lacks, see `openTrialCopy`. */
  get lacksData(): boolean {
    return findTrialCopy(this.runtime.dataId)?.lacksData ?? false;
  }

  /** The app was refused something, or lacks something, that it has outside of a test. */
  get wasHeldBack(): boolean {
    if (this.lacksData) return true;
    return this.calls.some(({ error }) => error === HELD_BACK || error === POP_UP_REFUSAL);
  }

  async start(): Promise<void> {
    this.#folder = await this.runtime.page.run<string>("new URL('.', location.href).href");
    this.#stopListening = this.runtime.page.on('console', ({ level, text }) => {
      if (level === 'error' || level === 'warn') this.consoleErrors.push(text.slice(0, 500));
    });
    this.#stopFollowing = this.runtime.page.debugger.on('message', ({ method, params }) => {
      const { reason = '' } = (params ?? {}) as { reason?: string };
      if (method === 'Page.frameRequestedNavigation' && reason.startsWith('formSubmission')) {
        this.formLoads++;
      }
    });
    await this.thrown.start();
    const source = callSource(installPageKit, KIT, 1_500);
    const script = `if (window === top && !('${KIT}' in window)) ${source}`;
    await this.send('Page.enable');
    await this.send('Page.addScriptToEvaluateOnNewDocument', { source: script });
  }

  async stop(): Promise<void> {
    this.#calls.stop();
    this.#stopFollowing();
    this.#stopListening();
    await this.thrown.stop();
  }

  send<T>(method: string, params?: object): Promise<T> {
    return this.runtime.page.debugger.send<T>(method, params);
  }

  async load(): Promise<void> {
    this.#signal?.throwIfAborted();
    const copy = findTrialCopy(this.runtime.dataId);
    if (copy) copy.isLoading = true;
    const loaded = getAppViewManager()?.reloadAppToEntry(this.runtime.appId);
    await withTimeout(Promise.resolve(loaded), LOAD_TIMEOUT_MS, 'the page did not load');
    await this.rest();
    if (copy) copy.isLoading = false;
  }

  /** Waits until no request or call is under way and the text has stopped changing. */
  async rest(limitMs = MAX_REST_MS): Promise<void> {
    const startedAt = performance.now();
    const isCalling = () => this.calls.some(({ isDone }) => !isDone);
    for (;;) {
      this.#signal?.throwIfAborted();
      const timeoutMs = Math.min(limitMs, MAX_REST_MS) + this.#workAllowanceMs;
      while (isCalling() && performance.now() < startedAt + timeoutMs) await sleep(POLL_MS);
      const count = this.calls.length;
      const isWorking = await this.do(
        'rest',
        Math.max(startedAt + limitMs - performance.now(), 200),
      );
      const tookMs = performance.now() - startedAt;
      const isOver = tookMs >= (isWorking ? timeoutMs : limitMs);
      if (!isOver && (isWorking || this.calls.length !== count)) continue;
      this.#workAllowanceMs = Math.max(0, this.#workAllowanceMs - Math.max(0, tookMs - limitMs));
      return;
    }
  }

  /** Calls a function of the kit in the page. */
  async do<Name extends keyof PageKit>(
    name: Name,
    ...args: Parameters<PageKit[Name]>
  ): Promise<Awaited<ReturnType<PageKit[Name]>>> {
    const list = args.map((one) => JSON.stringify(one)).join(', ');
    const limitMs = ANSWER_TIMEOUT_MS + (name === 'rest' ? MAX_REST_MS : 0);
    type Result = Awaited<ReturnType<PageKit[Name]>>;
    const run = () =>
      this.runtime.page.run<Result>(`window.${KIT}.${name}(${list})`, { asUser: true });
    const work: Promise<Result> = run().catch(async (error): Promise<Result> => {
      // The app has left the document in which this ran.
      if (!/navigated|context|is gone/i.test(messageOf(error))) throw error;
      await whenLoaded(this.runtime.page);
      return name === 'press' || name === 'pressEnter' ? (true as Result) : run();
    });
    try {
      return await withTimeout(work, limitMs, 'the page does not respond');
    } catch (error) {
      if (/does not respond/.test(messageOf(error))) throw new PageHangs(messageOf(error));
      throw error;
    }
  }
}
