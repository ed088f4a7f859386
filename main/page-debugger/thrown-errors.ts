// Records the errors that a page throws, also those that it catches: a page that shows "x is not
// defined" as text, or only logs it, reports no error event.
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { acquireDebugger } from './attachment.ts';

export interface ThrownError {
  /** Such as "ReferenceError: x is not defined". */
  message: string;
  /** Where the app's own code threw it, or called what threw it. */
  url: string;
  /** From 1. */
  line: number;
  /** The source text of that line. */
  source: string;
  isCaught: boolean;
}

interface ParsedScript {
  scriptId: string;
  url: string;
  /** In its document. */
  startLine: number;
}

interface CallFrame {
  url: string;
  location: { scriptId: string; lineNumber: number };
}

interface Paused {
  reason: string;
  data?: { description?: string; uncaught?: boolean };
  callFrames: CallFrame[];
  asyncStackTrace?: AsyncStack;
}

interface AsyncStack {
  callFrames: { url: string; scriptId: string; lineNumber: number }[];
  parent?: AsyncStack;
}

/** A page that throws in a loop would come to a standstill. */
const MAX_ERRORS = 100;

export class ThrownErrors {
  readonly errors: ThrownError[] = [];
  /** All scripts that have run, by their id. */
  readonly scripts = new Map<string, { url: string; startLine: number }>();
  readonly #page: Page;
  readonly #isOwn: (url: string) => boolean;
  readonly #reads: Promise<unknown>[] = [];
  #end = () => {};

  constructor(page: Page, isOwn: (url: string) => boolean) {
    this.#page = page;
    this.#isOwn = isOwn;
  }

  async start(): Promise<void> {
    const release = await acquireDebugger(this.#page);
    const stopListening = this.#page.debugger.on('message', ({ method, params }) => {
      if (method === 'Debugger.scriptParsed') {
        const { scriptId, ...script } = params as ParsedScript;
        this.scripts.set(scriptId, script);
      }
      if (method === 'Debugger.paused') this.#record(params as Paused);
    });
    this.#end = () => {
      stopListening();
      release();
    };
    await this.#send('Debugger.enable');
    await this.#send('Debugger.setAsyncCallStackDepth', { maxDepth: 4 });
    await this.#send('Debugger.setPauseOnExceptions', { state: 'all' });
  }

  isOwn(scriptId: string): boolean {
    return this.#isOwn(this.scripts.get(scriptId)?.url ?? '');
  }

  /** Waits for the source lines of the errors so far. */
  async settle(): Promise<void> {
    await Promise.all(this.#reads);
  }

  async stop(): Promise<void> {
    await this.settle();
    await this.#send('Debugger.disable');
    this.#end();
  }

  #record({ reason, data, callFrames, asyncStackTrace }: Paused): void {
    void this.#send('Debugger.resume');
    const [message] = (data?.description ?? '').split('\n    at ');
    if (!/exception|promiseRejection/i.test(reason) || !message) return;
    if (this.errors.length >= MAX_ERRORS) {
      void this.#send('Debugger.setPauseOnExceptions', { state: 'none' });
      return;
    }
    const frames = callFrames.map(({ url, location }) => ({ url, ...location }));
    for (let stack = asyncStackTrace; stack; stack = stack.parent) frames.push(...stack.callFrames);
    const place = frames.find(({ scriptId, url }) =>
      this.#isOwn(this.scripts.get(scriptId)?.url || url),
    );
    if (!place) return;
    const error: ThrownError = {
      message,
      url: this.scripts.get(place.scriptId)?.url || place.url,
      line: place.lineNumber + 1,
      source: '',
      isCaught: data?.uncaught !== true,
    };
    this.errors.push(error);
    this.#reads.push(this.#readLine(place.scriptId, place.lineNumber, error));
  }

  async #readLine(scriptId: string, lineNumber: number, error: ThrownError): Promise<void> {
    const reply = await this.#send<{ scriptSource: string }>('Debugger.getScriptSource', {
      scriptId,
    });
    const line = lineNumber - (this.scripts.get(scriptId)?.startLine ?? 0);
    error.source = reply?.scriptSource.split('\n')[line]?.trim().slice(0, 200) ?? '';
  }

  /** A page that goes away meanwhile ends the recording, and is reported elsewhere. */
  #send<T>(method: string, params?: object): Promise<T | undefined> {
    return this.#page.debugger.send<T>(method, params).catch(() => undefined);
  }
}
