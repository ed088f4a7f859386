import type { Params, ProtocolSession } from './browser/protocol.ts';
import type { Compositor } from './compositor/compositor.ts';
import type { DialogAnswer, PageDialog, Remove } from './interface.ts';
import type { PageKeyboard } from './page-keyboard.ts';

/** From this many dialogs of one document on, the user is offered to block further ones. */
const OFFER_BLOCK_FROM = 3;

/** The browser refuses a dialog to a page that is being left, and to some frames. */
const OPENING_TIMEOUT_MS = 2000;

/** Answers a page's `alert`, `confirm` and `prompt`: by a message box, or silently if it is hidden. */
export class PageDialogs {
  /** The dialog that blocks the page, whoever is to answer it. */
  current: PageDialog | undefined;
  /** Settles once no dialog is open. */
  closed = Promise.resolve();
  #onClosed = () => {};
  #isEnding = false;
  /** Only a session that saw the dialog open can answer it. */
  #protocol: ProtocolSession | undefined;
  /** Set while a message box waits for the user; aborting it closes the box. */
  #open: AbortController | undefined;
  #count = 0;
  #isBlocked = false;
  /** While there are any, every dialog is dismissed. */
  readonly dismissListeners = new Set<(message: string) => void>();
  #holds = new Set<object>();
  readonly #findSite: (frameUrl: string) => string;
  readonly #acts: { take(): boolean; note(): void };
  readonly #offerEntrance: (request: number, isShown: () => boolean) => Remove;
  /** Named above the dialogs of pages that don't come from the web. */
  findOwner: () => string | Promise<string> = () => '';
  /** Lets the window keep what the user types until the page's coming dialog has closed. */
  prepare = async () => {};
  /** Runs until that dialog opens. */
  #openingTimer: NodeJS.Timeout | undefined;
  /** A page that announced a dialog and opened none can't hold the user's keys again. */
  #hasFeigned = false;
  /** Handles the dialog that is being held. */
  #handleHeld: (() => void) | undefined;

  /**
   * `findSite` names the site that a frame's document comes from, or nothing if it is our own. A dialog that
   * answers an act of the user, such as a click, takes the keyboard. `offerEntrance` lets F6 enter it, also
   * after the user has left it by Tab or a click.
   */
  constructor(
    findSite: (frameUrl: string) => string,
    acts: { take(): boolean; note(): void },
    offerEntrance: (request: number, isShown: () => boolean) => Remove,
  ) {
    this.#findSite = findSite;
    this.#acts = acts;
    this.#offerEntrance = offerEntrance;
  }

  /** While tools use the page, no dialog of it may reach the user. */
  get areSuppressed(): boolean {
    return this.dismissListeners.size > 0 || this.#holds.size > 0;
  }

  hold(): () => void {
    const hold = {};
    this.#holds.add(hold);
    return () => {
      if (this.#holds.delete(hold) && this.#holds.size === 0) this.#handleHeld?.();
    };
  }

  async answer(answer: DialogAnswer): Promise<void> {
    await this.#protocol?.send('Page.handleJavaScriptDialog', { ...answer });
  }

  /** Dismisses the open dialog and those that follow it, until the page answers again. */
  async end(whenPageAnswers: () => Promise<unknown>): Promise<void> {
    if (!this.current) return;
    this.#isEnding = true;
    this.answer({ accept: false }).catch(() => {});
    await whenPageAnswers();
    this.#isEnding = false;
  }

  watch(
    protocol: ProtocolSession,
    compositor: Compositor,
    viewId: number,
    keyboard: PageKeyboard,
    isShown: () => boolean,
  ): void {
    const mayShow = () => isShown() && !this.#isBlocked && this.dismissListeners.size === 0;
    this.prepare = async () => {
      if (!mayShow() || this.#holds.size > 0 || this.#hasFeigned) return;
      await keyboard.hold();
      const release = () => {
        this.#hasFeigned = true;
        void keyboard.release();
      };
      clearTimeout(this.#openingTimer);
      this.#openingTimer = setTimeout(release, OPENING_TIMEOUT_MS).unref();
    };
    const handle = async (dialog: Params) => {
      this.#handleHeld = undefined;
      for (const listener of this.dismissListeners) listener(dialog.message);
      const answer = mayShow()
        ? await this.#ask(compositor, viewId, dialog, isShown)
        : { accept: false };
      if (answer) protocol.post('Page.handleJavaScriptDialog', answer);
    };
    protocol.on('Page.javascriptDialogOpening', (dialog) => {
      // The view element accepts these by itself.
      if (dialog.type === 'beforeunload') return;
      this.#hasFeigned = false;
      this.current = dialog as PageDialog;
      this.closed = new Promise((done) => {
        this.#onClosed = done;
      });
      this.#protocol = protocol;
      if (this.#isEnding) this.answer({ accept: false }).catch(() => {});
      else if (this.#holds.size > 0) this.#handleHeld = () => handle(dialog);
      else handle(dialog);
    });
    protocol.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return;
      this.#close();
      this.#count = 0;
      this.#isBlocked = false;
    });
    // A debugger may have answered the dialog, or the page is gone.
    protocol.on('Page.javascriptDialogClosed', () => this.#close());
    protocol.on('Inspector.targetCrashed', () => this.#close());
    protocol.onEnd(() => this.#close());
  }

  /** Undefined when the dialog was closed from elsewhere. */
  async #ask(
    compositor: Compositor,
    id: number,
    dialog: Params,
    isShown: () => boolean,
  ): Promise<Params | undefined> {
    this.#open = new AbortController();
    const { signal } = this.#open;
    const { type, message, defaultPrompt = '', url } = dialog;
    const source = this.#findSite(url) || (await this.findOwner());
    if (signal.aborted) return undefined;
    const isAsked = this.#acts.take();
    const offersBlock = ++this.#count >= OFFER_BLOCK_FROM;
    let stopWaiting = () => {};
    clearTimeout(this.#openingTimer);
    const answer = await compositor.askUser<'message-box'>((request) => {
      stopWaiting = this.#offerEntrance(request, isShown);
      return {
        do: 'page-dialog',
        request,
        id,
        source,
        type,
        message,
        defaultPrompt,
        offersBlock,
        isAsked,
      };
    }, signal);
    stopWaiting();
    if (signal.aborted || !answer) return undefined;
    this.#open = undefined;
    this.#isBlocked = answer.isChecked;
    // One click may open several dialogs in a row.
    if (isAsked) this.#acts.note();
    return { accept: answer.button === 1, promptText: answer.text };
  }

  #close(): void {
    this.current = undefined;
    this.#onClosed();
    this.#handleHeld = undefined;
    this.#open?.abort();
    this.#open = undefined;
  }
}
