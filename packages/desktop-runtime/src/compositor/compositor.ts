import type { NewTargets } from '../browser/new-targets.ts';
import type { Params, ProtocolSession } from '../browser/protocol.ts';
import { Listeners } from '../listeners.ts';
import type { Command, Notice, Placement } from './commands.ts';
import { BINDING, SITE_SCRIPT } from './site.ts';

type Answer = Extract<Notice, { type: 'menu' | 'message-box' | 'file-dialog' | 'notification' }>;

/** The main process's end of the page that draws one window. */
export class Compositor extends Listeners<{
  notice: Notice;
  /** The page was loaded anew, after a crash for one, and has forgotten everything. */
  renewed: undefined;
  closed: undefined;
}> {
  readonly windowId: number;
  isClosed = false;
  /** Asked when the user wants to close the window. */
  mayClose = () => true;
  #session: ProtocolSession | undefined;
  #targets: NewTargets | undefined;
  #waiting: Command[] = [];
  #hasBegun = false;
  #lastRequest = 0;
  #opened = Promise.withResolvers<void>();

  constructor(windowId: number) {
    super();
    this.windowId = windowId;
    this.#opened.promise.catch(() => {});
  }

  get targetId(): string | undefined {
    return this.#session?.targetId;
  }

  /** Takes the session of the window's page, which has not run anything yet. */
  open(session: ProtocolSession, targets: NewTargets): void {
    this.#session = session;
    this.#targets = targets;
    session.onEnd(() => this.close());
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === BINDING) this.emit('notice', JSON.parse(payload));
    });
    session.post('Inspector.enable');
    session.on('Inspector.targetCrashed', () => session.post('Page.reload'));
    // Without it the binding would not outlive the page's move into its own process.
    session.post('Runtime.enable');
    session.post('Runtime.addBinding', { name: BINDING });
    session.post('Page.enable');
    session.post('Page.addScriptToEvaluateOnNewDocument', { source: SITE_SCRIPT });
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      // The only dialog of this page is the browser's question whether it may go.
      const accept = type === 'beforeunload' && this.mayClose();
      session.post('Page.handleJavaScriptDialog', { accept });
    });
    session.post('Runtime.runIfWaitingForDebugger');
    this.#opened.resolve();
  }

  /** What the page does first, handed out with it. */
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
    // The page that was asked for may still be on its way.
    else this.#session?.post('Runtime.evaluate', { expression: runText(command) });
  }

  async addView(
    id: number,
    partition: string,
    address: string,
    place: Placement,
  ): Promise<ProtocolSession> {
    await this.#opened.promise;
    const targets = this.#targets as NewTargets;
    return targets.nextView(this.targetId as string, () =>
      this.run({ do: 'add-view', id, partition, address, place }),
    );
  }

  #forgetViews(): void {
    if (this.targetId) this.#targets?.forgetViews(this.targetId);
  }

  /** For what waits for the user. Answers undefined when the window is lost under it. */
  askUser<T extends Answer['type']>(
    make: (request: number) => Command,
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
      if (this.isClosed) end();
      else this.run(make(request));
    });
  }

  async command(method: string, params?: Params): Promise<Params> {
    await this.#opened.promise;
    return (this.#session as ProtocolSession).send(method, params);
  }

  /** Runs a script that the browser allows only to the page that has the focus. */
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
