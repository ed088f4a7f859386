import { randomBytes } from 'node:crypto';
import type { NewTargets } from '../browser/new-targets.ts';
import type { Params, ProtocolSession } from '../browser/protocol.ts';
import { Listeners } from '../listeners.ts';
import { withTimeout } from '../timeout.ts';
import type { Command, NewView, Notice, Placement } from './commands.ts';
import { BINDING, SITE_SCRIPT } from './site.ts';

type Answer = Extract<Notice, { type: 'menu' | 'message-box' | 'file-dialog' | 'notification' }>;

/** Generous, since a window that closes too early takes the browser with it. */
const VIEW_TIMEOUT_MS = 10_000;

/** The main process's handle on the compositor page of one window. */
export class Compositor extends Listeners<{
  notice: Notice;
  /** The compositor page reloaded, for example after a crash, and lost all its state. */
  renewed: undefined;
  closed: undefined;
}> {
  readonly windowId: number;
  /** Any local program can reach the compositor's port; only this secret yields the first commands. */
  readonly token = randomBytes(24).toString('base64url');
  isClosed = false;
  /** Asked when the user wants to close the window. */
  mayClose = async () => true;
  #session: ProtocolSession | undefined;
  #targets: NewTargets | undefined;
  #waiting: Command[] = [];
  #hasBegun = false;
  #isClosing = false;
  #lastRequest = 0;
  #lastFocusLoan: Promise<unknown> = Promise.resolve();
  #opened = Promise.withResolvers<void>();

  constructor(windowId: number) {
    super();
    this.windowId = windowId;
    this.#opened.promise.catch(() => {});
  }

  get targetId(): string | undefined {
    return this.#session?.targetId;
  }

  /**
   * Takes over the session of the compositor page. The browser does not hold back a new window's
   * navigation, so on a busy machine the page may have loaded already.
   */
  open(session: ProtocolSession, targets: NewTargets): void {
    this.#session = session;
    this.#targets = targets;
    session.onEnd(() => this.close());
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === BINDING) this.emit('notice', JSON.parse(payload));
    });
    session.post('Inspector.enable');
    session.on('Inspector.targetCrashed', () => session.post('Page.reload'));
    // Without this the binding is lost when the page moves into its own process.
    session.post('Runtime.enable');
    session.post('Runtime.addBinding', { name: BINDING });
    session.post('Page.enable');
    session.post('Page.addScriptToEvaluateOnNewDocument', {
      source: SITE_SCRIPT,
      runImmediately: true,
    });
    session.on('Page.javascriptDialogOpening', async ({ type }) => {
      // The compositor's only dialog is `beforeunload`, raised when the user closes the window.
      const accept = type === 'beforeunload' && (await this.mayClose());
      session.post('Page.handleJavaScriptDialog', { accept });
    });
    // `beforeunload` only prompts after a user gesture. Without one, a window that was never clicked
    // would close without asking `mayClose`.
    const grantGesture = () =>
      session.post('Runtime.evaluate', { expression: '0', userGesture: true });
    session.on('Page.domContentEventFired', grantGesture);
    grantGesture();
    session.post('Runtime.runIfWaitingForDebugger');
    this.#opened.resolve();
  }

  /** Returns the queued commands, which are embedded in the compositor's HTML. */
  begin(): Command[] {
    if (this.#hasBegun) {
      this.#hasBegun = false;
      this.#forgetViews();
      this.emit('renewed', undefined);
    }
    this.#hasBegun = true;
    const commands = this.#waiting;
    this.#waiting = [];
    return commands;
  }

  run(command: Command): void {
    if (this.isClosed) return;
    if (!this.#hasBegun) this.#waiting.push(command);
    // The page may still be loading; `runText` queues the command there.
    else this.#session?.post('Runtime.evaluate', { expression: runText(command) });
  }

  async addView(view: NewView, getPlacement: () => Placement): Promise<ProtocolSession> {
    await this.#opened.promise;
    if (this.#isClosing) throw new Error('PAGE_GONE: its window is closing');
    const targets = this.#targets as NewTargets;
    // Views are created one at a time, so the placement may change while this one waits.
    return targets.nextView(this.targetId as string, () =>
      this.run({ do: 'add-view', view, placement: getPlacement() }),
    );
  }

  /**
   * Call it before closing the window: the whole browser crashes if a window closes while a view is
   * being created in it.
   */
  async finishViews(): Promise<void> {
    this.#isClosing = true;
    if (!this.targetId || !this.#targets) return;
    const finished = this.#targets.finishViews(this.targetId);
    await withTimeout(finished, VIEW_TIMEOUT_MS, 'view').catch(() => {});
  }

  /** The page that this opener has asked for, if the browser has created one already. */
  takePopup(openerId: string): ProtocolSession | undefined {
    return this.#targets?.takePopup(openerId);
  }

  #forgetViews(): void {
    if (this.targetId) this.#targets?.forgetViews(this.targetId);
  }

  /**
   * Shows a menu or dialog and waits for the user. Undefined if the window closes or reloads first.
   */
  askUser<T extends Answer['type']>(
    make: (request: number) => Command,
    signal?: AbortSignal,
  ): Promise<Extract<Answer, { type: T }> | undefined> {
    const request = ++this.#lastRequest;
    return new Promise((resolve) => {
      const end = (answer?: Extract<Answer, { type: T }>) => {
        for (const off of listening) off();
        resolve(answer);
      };
      const listening = [
        this.on('notice', (notice) => {
          if (!('request' in notice) || notice.request !== request || notice.type === 'permission')
            return;
          end(notice as Extract<Answer, { type: T }>);
        }),
        this.on('renewed', () => end()),
        this.on('closed', () => end()),
      ];
      signal?.addEventListener('abort', () => this.run({ do: 'close-dialog', request }));
      if (this.isClosed) end();
      else this.run(make(request));
    });
  }

  /** Like `run`, and settles once the command has taken effect. */
  async runAndWait<T>(command: Command): Promise<T> {
    const evaluation = { expression: runText(command), awaitPromise: true, returnByValue: true };
    return (await this.command('Runtime.evaluate', evaluation)).result.value;
  }

  /** Gives a view the keyboard focus for the duration of the task; tasks run one at a time. */
  lendFocus<T>(id: number, task: () => Promise<T>): Promise<T> {
    const result = this.#lastFocusLoan.then(async () => {
      await this.runAndWait({ do: 'borrow-focus', id });
      try {
        return await task();
      } finally {
        await this.runAndWait({ do: 'return-focus' }).catch(() => {});
      }
    });
    this.#lastFocusLoan = result.catch(() => {});
    return result;
  }

  async command(method: string, params?: Params): Promise<Params> {
    await this.#opened.promise;
    return (this.#session as ProtocolSession).send(method, params);
  }

  /** Call it after a `command` has been answered: before that there may be no page to listen to. */
  onProtocolEvent(method: string, listener: (params: Params) => void): () => void {
    return (this.#session as ProtocolSession).on(method, listener);
  }

  /** Evaluates a script that needs a focused page, such as clipboard access. */
  async runFocused<T>(expression: string): Promise<T> {
    await this.command('Emulation.setFocusEmulationEnabled', { enabled: true });
    try {
      const { result, exceptionDetails } = await this.command('Runtime.evaluate', {
        expression,
        awaitPromise: true,
        returnByValue: true,
        userGesture: true,
      });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
      return result.value;
    } finally {
      this.#session?.post('Emulation.setFocusEmulationEnabled', { enabled: false });
    }
  }

  close(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    this.#opened.reject(new Error('WINDOW_CLOSED: the window is gone'));
    this.#forgetViews();
    this.emit('closed', undefined);
  }
}

const runText = (command: Command) => {
  const text = JSON.stringify(command);
  return `window.run ? run(${text}) : (window.early ??= []).push(${text})`;
};
