import type { ProtocolSession } from './browser/protocol.ts';
import { SCRIPT_WORLD } from './messages/install-scripts.ts';
import { lendForms } from './page-drafts.ts';
import type { ContinueTyping, PageKeyboard } from './page-keyboard.ts';
import { followUserState, type PageState } from './page-state.ts';
import { waitForAnswer } from './timeout.ts';

type Phase =
  | { kind: 'idle' }
  /** What the user types waits in the window for the next document of the page, or of a frame in it. */
  | { kind: 'holding'; frame?: string | undefined }
  /** The next document gets this state, and then the keys that wait. */
  | { kind: 'restoring'; state: PageState };

/** If the next document takes longer to load, it gets the keys all the same. */
const MAX_PHASE_MS = 30_000;

/** A page at work, or on a busy machine, tells late what the user has typed. It would be lost otherwise. */
const READ_MS = 10_000;

/** A page looks for its fields for five seconds. */
const RESTORE_MS = 6000;

/** Carries what the user types, and has typed, from one document of a page to the next. */
export class PageReplacement {
  readonly #keyboard: PageKeyboard;
  #protocol: ProtocolSession | undefined;
  #phase: Phase = { kind: 'idle' };
  #hasNewDocument = false;
  #idle = Promise.withResolvers<void>();
  #timer: NodeJS.Timeout | undefined;
  #removeScript = async () => {};

  constructor(keyboard: PageKeyboard) {
    this.#keyboard = keyboard;
    this.#idle.resolve();
  }

  /** Call it while the page of a new element still waits for its scripts. */
  watch(protocol: ProtocolSession, isRunning: boolean): void {
    this.#protocol = protocol;
    const source = `if (window === top) {
      globalThis.userState = (${followUserState})();
      userState.lendForms = (${lendForms})(userState.fields);
    }`;
    const script = { source, worldName: SCRIPT_WORLD, runImmediately: isRunning };
    protocol.post('Page.addScriptToEvaluateOnNewDocument', script);
    if (this.#phase.kind === 'restoring') this.restore(this.#phase.state);
    protocol.on('Page.frameNavigated', ({ frame }) => {
      if (!frame.parentId && frame.url !== 'about:blank') this.#hasNewDocument = true;
    });
    protocol.on('Page.loadEventFired', () => {
      if (this.#hasNewDocument) void this.#finish();
    });
  }

  /** What the user types from here on waits for the next document. */
  async hold(frame?: string): Promise<void> {
    await this.#whenIdle();
    await this.#keyboard.settle();
    if (await this.#keyboard.hold()) this.#enter({ kind: 'holding', frame });
  }

  /** The page may have been replaced just now, and not have all that was typed meanwhile. */
  async #whenIdle(): Promise<void> {
    if (this.#phase.kind !== 'idle') await waitForAnswer(this.#idle.promise, RESTORE_MS);
  }

  /**
   * For a page that reloads itself. What becomes of its text is its own matter, but the user goes on typing
   * in the same place.
   */
  async prepareReload(): Promise<void> {
    await this.#whenIdle();
    const isHeld = await this.#keyboard.hold();
    await this.#keyboard.takeBack();
    if (!isHeld) return;
    const state = await waitForAnswer(this.#call<PageState>('read()'));
    if (state)
      this.restore({ ...state, historyState: null, sessionStorage: [], isPlaceOnly: true });
    else this.#enter({ kind: 'holding' });
  }

  /** The frame's next document has loaded, and continues the text. */
  async continueInFrame(frame: string, continueTyping: ContinueTyping): Promise<void> {
    const isHeld = this.#phase.kind === 'holding' && this.#phase.frame === frame;
    if (isHeld) await this.#finish(continueTyping);
    else await continueTyping('');
  }

  /** The state of a page that has none yet is that of its last document. */
  async read(isLoading: boolean): Promise<PageState | undefined> {
    if (this.#phase.kind === 'restoring' && isLoading) return this.#phase.state;
    // A hung or crashed page is replaced without its state.
    return waitForAnswer(this.#call<PageState>('read()'), READ_MS);
  }

  /** The next document gets this state, if it has the same address. */
  restore(state: PageState): void {
    this.#enter({ kind: 'restoring', state });
    const protocol = this.#protocol;
    const source = `if (window === top) userState.restored = userState.restore(${JSON.stringify(state)})`;
    const script = { source, worldName: SCRIPT_WORLD };
    const added = protocol
      ?.send('Page.addScriptToEvaluateOnNewDocument', script)
      .catch(() => undefined);
    this.#removeScript = async () => {
      protocol?.post('Page.removeScriptToEvaluateOnNewDocument', await added);
    };
  }

  async noteAgent(isWorking: boolean): Promise<void> {
    // Until then, the new document doesn't know where the user was.
    if (isWorking) await waitForAnswer(this.#idle.promise, MAX_PHASE_MS);
    await waitForAnswer(this.#call(`noteAgent(${isWorking})`));
  }

  async lendForms(): Promise<void> {
    await waitForAnswer(this.#call('lendForms()'));
  }

  #enter(phase: Phase): void {
    clearTimeout(this.#timer);
    // A later reload must not bring the old state back.
    void this.#removeScript();
    this.#removeScript = async () => {};
    this.#hasNewDocument = false;
    if (this.#phase.kind === 'idle') this.#idle = Promise.withResolvers();
    if (phase.kind === 'idle') this.#idle.resolve();
    else this.#timer = setTimeout(() => void this.#finish(), MAX_PHASE_MS).unref();
    this.#phase = phase;
  }

  #continueTyping: ContinueTyping = (text) => this.#call(`continueTyping(${JSON.stringify(text)})`);

  async #finish(continueTyping = this.#continueTyping): Promise<void> {
    const phase = this.#phase;
    if (phase.kind === 'idle') return;
    this.#hasNewDocument = false;
    clearTimeout(this.#timer);
    await waitForAnswer(this.#call('restored'), RESTORE_MS);
    // The page may be replaced once more before it has loaded.
    if (phase !== this.#phase) return;
    await this.#keyboard.release(continueTyping);
    if (phase === this.#phase) this.#enter({ kind: 'idle' });
  }

  async #call<T>(member: string): Promise<T | undefined> {
    const protocol = this.#protocol;
    if (!protocol) return undefined;
    const frame = { frameId: protocol.targetId, worldName: SCRIPT_WORLD };
    const { executionContextId: contextId } = await protocol.send(
      'Page.createIsolatedWorld',
      frame,
    );
    const expression = `globalThis.userState?.${member}`;
    const options = { contextId, awaitPromise: true, returnByValue: true };
    return (await protocol.send('Runtime.evaluate', { expression, ...options })).result.value;
  }
}
