// The page of an app on a journey: its clock, a mouse and a keyboard. Input is imitated, because a
// trial copy never gets the real ones.
import { mkdir, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { callSource } from '@kivostrell/desktop-runtime';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import type { Point } from '../../contracts/debug/simulate.ts';
import type { Journey } from '../../contracts/journeys/journeys.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isTestRefusal } from '../../contracts/review/trial-errors.ts';
import { type WatchedCall, watchCalls } from '../app-bridge/call-watch.ts';
import { appAddress } from '../app-content/address.ts';
import { appFilesDir } from '../app-home/app-files-dir.ts';
import type { ServerReply, TrialCopyData } from '../app-home/trial-copies.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { isPermitted } from '../app-views/permissions.ts';
import type { RuntimePage } from '../app-views/runtime-page.ts';
import { whenLoaded } from '../app-views/when-loaded.ts';
import { describeKeyPress, type KeyPress } from '../debug/simulate/keys.ts';
import { dragPath, imitateKey, imitateMouse } from '../debug/simulate/scripted-input.ts';
import { processesByApp } from '../host-process/open-apps.ts';
import { acquireDebugger } from '../page-debugger/attachment.ts';
import { installClock } from './page/clock.ts';
import { createControls } from './page/controls.ts';
import { installDevices } from './page/devices.ts';
import { createHover } from './page/hover.ts';
import { createKit, type JourneyKit } from './page/kit.ts';
import { createReader } from './page/reader.ts';
import { createUndoNotes } from './page/undo-notes.ts';

const NO_ANSWER = 'no answer';
const KIT = '__kivostrellJourney';
/** In the page's own time. */
const MAX_WAIT_MS = 3_000;
const WAIT_STEP_MS = 250;
/** In real time, which counts for an app's workers and programs. */
const MAX_WORK_MS = 5_000;
/** Models think for longer. */
const MAX_THOUGHT_MS = 45_000;
const MAX_REST_MS = 5_000;
/** Once a request has outlasted that, such as one that waits for news. */
const BUSY_REST_MS = 300;
const POLL_MS = 5;
/** In the page's own time. */
const DRAG_MOVE_MS = 50;
/** Nobody looks at an app for so long without a break. */
const AWAY_MS = 3_600_000;
const ANSWER_TIMEOUT_MS = 12_000;
/** Longer texts are pasted. */
const MAX_TYPED_CHARS = 200;

/** What the page doesn't do although the journey expects it. */
export class Miss extends Error {}

export class JourneyPage {
  readonly runtime: RuntimePage;
  readonly #copy: TrialCopyData;
  readonly #calls: ReturnType<typeof watchCalls>;
  readonly #errors: string[] = [];
  readonly signal: AbortSignal | undefined;
  #release = () => {};
  hasHung = false;
  /** The journey went on while the app was still at work, so a miss proves nothing yet. */
  wasBusy = false;

  constructor(runtime: RuntimePage, copy: TrialCopyData, signal: AbortSignal | undefined) {
    this.runtime = runtime;
    this.#copy = copy;
    this.signal = signal;
    this.#calls = watchCalls(copy.id);
  }

  /** The labels of the controls that the journey has named. */
  readonly used = new Set<string>();

  async start(now: number, { random = [], net = {} }: Partial<Journey> = {}): Promise<void> {
    const { page } = this.runtime;
    const replies = Object.fromEntries(
      Object.entries(net).map(([part, given]) => [part, toReply(given)]),
    );
    const detach = await acquireDebugger(page);
    const stopListening = page.on('console', ({ level, text }) => {
      if (level === 'error' && !isTestRefusal(text)) this.#errors.push(text.slice(0, 500));
    });
    const send = <T>(method: string, params = {}) => page.debugger.send<T>(method, params);
    await send('Page.enable');
    const source = `if (window === top && origin !== 'null') {
      const clock = ${callSource(installClock, KIT, { now, random })};
      (${installDevices})(clock, ${JSON.stringify(this.#devices())});
      const reader = (${createReader})(clock);
      const controls = (${createControls})(reader, (${createHover})(reader));
      const undoNotes = (${createUndoNotes})(reader);
      window.${KIT} = (${createKit})(clock, reader, controls, undoNotes, ${JSON.stringify(replies)});
    }`;
    const { identifier } = await send<{ identifier: string }>(
      'Page.addScriptToEvaluateOnNewDocument',
      { source },
    );
    const stopAnswering = page.debugger.on('message', ({ method, params }) => {
      const { pickedFile } = this.#copy;
      if (method !== 'Page.fileChooserOpened' || !pickedFile) return;
      const { backendNodeId } = params as { backendNodeId: number };
      const files = [pickedFile];
      this.#copy.pickedFile = undefined;
      send('DOM.setFileInputFiles', { files, backendNodeId }).catch(() => {});
    });
    await send('Page.setInterceptFileChooserDialog', { enabled: true });
    Object.assign(this.#copy, { replies, now });
    this.#release = () => {
      stopListening();
      stopAnswering();
      send('Page.removeScriptToEvaluateOnNewDocument', { identifier }).catch(() => {});
      detach();
    };
  }

  /** Those that the app may use, and would get from the system outside a test. */
  #devices(): string[] {
    const { id } = this.#copy;
    const entry = getAppViewManager()?.getViewEntry(id);
    const url = appAddress(id);
    const media = (['camera', 'microphone'] as const).filter((device) =>
      isPermitted({ permission: 'media', url, devices: [device] }, entry),
    );
    return isPermitted({ permission: 'geolocation', url }, entry) ? ['location', ...media] : media;
  }

  async stop(): Promise<void> {
    this.#calls.stop();
    this.#release();
  }

  get calls(): readonly WatchedCall[] {
    // The kit makes calls of its own as it settles.
    return this.#calls.calls.filter(({ action }) => action !== 'system.getThemeMode');
  }

  /** What the app has logged as errors or thrown, and the SQL that was refused. */
  get errors(): string[] {
    const refusedSql = this.#calls.calls.flatMap(({ action, error }) =>
      error && action.startsWith('db.') && !isTestRefusal(error) ? [`${action}: ${error}`] : [],
    );
    return [...new Set([...this.#errors, ...refusedSql])];
  }

  /** Call it before the page is left, which forgets them. */
  async noteUsed(): Promise<void> {
    const labels = this.hasHung ? [] : await this.do('usedLabels').catch(() => []);
    for (const label of labels) this.used.add(label);
  }

  async load(): Promise<void> {
    this.#copy.isLoading = true;
    await getAppViewManager()?.reloadAppToEntry(this.runtime.appId);
    await this.rest();
    this.#copy.isLoading = false;
  }

  /** Waits until no call or request is under way. */
  async rest(): Promise<void> {
    const end = performance.now() + (this.wasBusy ? BUSY_REST_MS : MAX_REST_MS);
    for (;;) {
      this.signal?.throwIfAborted();
      const earlier = this.calls;
      const areDone = earlier.every(({ isDone }) => isDone);
      // The page has then got all replies to them, and has made the calls that follow.
      const isWaiting = await this.do('settle');
      if (areDone && !isWaiting && this.calls.length === earlier.length) break;
      if (performance.now() > end) {
        this.wasBusy = true;
        break;
      }
      await sleep(POLL_MS);
    }
    this.#copy.now = await this.do('now');
  }

  /** On what takes real time: programs, calls and requests. */
  async isAtWork(): Promise<boolean> {
    if (processesByApp.get(this.#copy.id)?.isBusy) return true;
    return this.calls.some(({ isDone }) => !isDone) || this.do('settle');
  }

  /** The journey goes on so much later. */
  async pass(ms: number): Promise<void> {
    // The app's timers already ask the database what day it is.
    this.#copy.now = (await this.do('now')) + ms;
    const end = await this.do('pass', ms);
    while (!(await this.do('goOn', end))) this.signal?.throwIfAborted();
    if (ms >= AWAY_MS) await this.do('comeBack');
    await this.rest();
  }

  /** Tries again while the page's own time goes on. */
  async until<T>(attempt: () => Promise<T>): Promise<T> {
    const start = performance.now();
    for (let waitedMs = 0; ; waitedMs += WAIT_STEP_MS) {
      try {
        return await attempt();
      } catch (error) {
        if (!(error instanceof Miss) || this.hasHung) throw error;
        const asksModel = this.calls.some(
          ({ action, isDone }) => !isDone && /^(?:llm:complete|kivoagent\.chat)$/.test(action),
        );
        const mayWork =
          performance.now() < start + (asksModel ? MAX_THOUGHT_MS : MAX_WORK_MS) &&
          ((await this.do('hasWorkers')) || (await this.isAtWork()));
        if (waitedMs >= MAX_WAIT_MS && !mayWork) throw error;
      }
      await this.do('wait', WAIT_STEP_MS);
      await this.rest();
    }
  }

  async click(path: Point[]): Promise<void> {
    await this.#run(callSource(imitateMouse, { path, button: 'left', clickCount: 1 }));
    await this.rest();
  }

  /** Time passes on the way: sortable lists ignore the mouse for a moment after each move of a row. */
  async drag(from: Point, to: Point): Promise<void> {
    const gesture = { path: dragPath(from, to), button: 'left', clickCount: 1 };
    const goOn = `() => ${KIT}.goOn(${KIT}.now() + ${DRAG_MOVE_MS})`;
    await this.#run(`(${imitateMouse})(${JSON.stringify(gesture)}, ${goOn})`);
    await this.rest();
  }

  async type(text: string): Promise<void> {
    const isShort = text.length <= MAX_TYPED_CHARS;
    const presses = isShort
      ? [...text].map((one) => describeKeyPress(one === '\n' ? 'Enter' : one))
      : [{ key: 'v', text, modifiers: 0 }];
    await this.#press(text ? presses : [describeKeyPress('Delete')]);
  }

  pressKey(name: string): Promise<void> {
    return this.#press([describeKeyPress(name)]);
  }

  /** The next file dialog gets it. Without a text it is an image. */
  async offerFile(name: string, text?: string): Promise<void> {
    const path = join(dirname(appFilesDir(this.#copy.id)), 'offered', basename(name));
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, text ?? (await this.runtime.page.capture()));
    this.#copy.pickedFile = path;
  }

  /** In Base64. Empty if the page does not render in time. */
  async capturePixel({ x, y }: Point): Promise<string> {
    const area = { x: Math.floor(x), y: Math.floor(y), width: 1, height: 1 };
    const image = await this.runtime.page.capture({ area }).catch(() => []);
    return Buffer.from(image).toString('base64');
  }

  get hasOfferedFile(): boolean {
    return this.#copy.pickedFile !== undefined;
  }

  /** The page can react to each key before the next one. */
  async #press(presses: KeyPress[]): Promise<void> {
    await this.#run(`(async () => {
      for (const press of ${JSON.stringify(presses)}) {
        ${KIT}.beginTask();
        await (${imitateKey})(press);
      }
    })()`);
    await this.rest();
  }

  /** Calls a function of the kit. Throws a `Miss` with what it expected. */
  async do<Name extends keyof JourneyKit>(
    name: Name,
    ...args: Parameters<JourneyKit[Name]>
  ): Promise<Awaited<ReturnType<JourneyKit[Name]>>> {
    const call = `window.${KIT}.${name}(${args.map((one) => JSON.stringify(one)).join(', ')})`;
    const script = `(async () => {
      try {
        return { value: await ${call} };
      } catch (error) {
        if (error.name !== 'Error') throw error;
        return { message: error.message };
      }
    })()`;
    type Reply = { value: Awaited<ReturnType<JourneyKit[Name]>>; message?: string };
    const reply = (await this.#run<Reply>(script)) ?? (await this.#run<Reply>(script));
    if (!reply) throw new Error('PAGE_GONE: the app leaves its page again and again');
    if (reply.message !== undefined) throw new Miss(reply.message);
    return reply.value;
  }

  /** Undefined if the app has left the document meanwhile. */
  async #run<T>(script: string): Promise<T | undefined> {
    const { page } = this.runtime;
    const running = page.run<T>(script, { asUser: true }).catch(async (error) => {
      if (!/navigated|context|is gone/i.test(messageOf(error))) throw error;
      await whenLoaded(page);
      return undefined;
    });
    return withTimeout(running, ANSWER_TIMEOUT_MS, NO_ANSWER).catch(async (error) => {
      if (messageOf(error) !== NO_ANSWER) throw error;
      this.wasBusy = this.hasHung = true;
      // An endless loop would also keep the next journey from its start.
      const ending = page.debugger.send('Runtime.terminateExecution');
      await withTimeout(ending, 1_000, NO_ANSWER).catch(() => {});
      throw new Miss('the page to respond');
    });
  }
}

/** Some services answer with a bare number. */
function toReply(given: unknown): ServerReply {
  const hasFailed = typeof given === 'number' && given >= 400 && given < 600;
  return { status: hasFailed ? given : 200, body: given };
}
