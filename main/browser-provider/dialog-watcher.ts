// While the agent works in a page, the page's dialogs wait for the agent's answer.
import { randomUUID } from 'node:crypto';
import type { Page, Remove } from '@kivostrell/desktop-runtime/interface';
import type { DialogResponse, PendingDialog } from '@kivostrell/kivoagent';
import { messageOf } from '../../contracts/message-of.ts';
import { BrowserCdpSession } from '../page-debugger/cdp-session.ts';

/** A dialog freezes its tab. If the agent leaves it alone for this long, the user gets it. */
const HAND_OVER_MS = 30_000;

export class DialogOpenError extends Error {
  constructor() {
    super('DIALOG_PENDING: a JavaScript dialog is open. Use browser_dialog to continue.');
  }
}

/** For operations that answer text: an open dialog is an answer, not a failure. */
export function answerPendingDialog(error: unknown): string {
  if (!(error instanceof DialogOpenError)) throw error;
  return JSON.stringify({
    success: false,
    pending_dialog: true,
    pending_count: 1,
    message:
      'A JavaScript dialog opened during evaluation. Use browser_dialog list/accept/dismiss to continue.',
  });
}

const watchers = new WeakMap<Page, DialogWatcher>();

export function dialogsOf(page: Page): DialogWatcher {
  const watcher = watchers.get(page) ?? new DialogWatcher(page);
  watchers.set(page, watcher);
  return watcher;
}

class DialogWatcher {
  readonly #page: Page;
  /** A page has at most one dialog open. It counts as a user, so that it can still be answered. */
  #open: { dialog: PendingDialog; release: Remove } | undefined;
  #users = 0;
  #watch: { session: BrowserCdpSession; isReady: Promise<void>; stop: Remove } | undefined;
  readonly #interruptions = new Set<() => void>();

  constructor(page: Page) {
    this.#page = page;
    page.on('crashed', () => this.#onClosed());
    page.debugger.on('detached', () => this.#onClosed());
  }

  get pending(): PendingDialog[] {
    this.#catchUp();
    return this.#open ? [this.#open.dialog] : [];
  }

  /** Catches dialogs until the result is called. */
  async watch(): Promise<Remove> {
    const release = this.#retain();
    try {
      await this.#watch?.isReady;
      return release;
    } catch (error) {
      release();
      throw error;
    }
  }

  /** Rejects with a `DialogOpenError` if a dialog is open, or opens before the work is done. */
  async race<T>(work: () => Promise<T>): Promise<T> {
    if (this.pending.length > 0) throw new DialogOpenError();
    const opened = Promise.withResolvers<never>();
    const interrupt = () => opened.reject(new DialogOpenError());
    const release = await this.watch();
    this.#interruptions.add(interrupt);
    try {
      return await Promise.race([work(), opened.promise]);
    } finally {
      this.#interruptions.delete(interrupt);
      release();
    }
  }

  async respond(id: string, { action, promptText }: DialogResponse): Promise<void> {
    const dialog = this.#open?.dialog;
    if (dialog?.id !== id) throw new Error(`DIALOG_NOT_FOUND: no pending dialog with id ${id}`);
    const accept = action === 'accept';
    const text =
      accept && dialog.type === 'prompt' ? (promptText ?? dialog.defaultValue) : undefined;
    const release = this.#retain();
    try {
      await this.#page.answerDialog({ accept, promptText: text });
    } catch (error) {
      throw new Error(
        `DIALOG_RESPOND_FAILED: Page.handleJavaScriptDialog rejected — ${messageOf(error)}`,
      );
    } finally {
      if (this.#open?.dialog === dialog) this.#onClosed();
      release();
    }
  }

  /** A page cannot be left while its dialog is open. */
  async dismiss(): Promise<void> {
    for (const { id } of this.pending) await this.respond(id, { action: 'dismiss' });
  }

  /**
   * A dialog that opened between the agent's calls, such as the answer to its last click, is shown to
   * the user. Either of them may answer it.
   */
  #catchUp(): void {
    const { openDialog } = this.#page;
    if (openDialog && !this.#open) this.#onOpened(openDialog);
    if (!openDialog && this.#open) this.#onClosed();
  }

  #retain(): Remove {
    if (this.#users++ === 0) this.#watch = this.#start();
    const releaseHold = this.#page.holdDialogs();
    const handOver = setTimeout(releaseHold, HAND_OVER_MS).unref();
    return () => {
      clearTimeout(handOver);
      releaseHold();
      if (--this.#users === 0) this.#watch?.stop();
    };
  }

  #start() {
    const session = new BrowserCdpSession(this.#page, { domains: [] });
    const stopListening = this.#page.debugger.on('message', ({ method, params }) => {
      if (method === 'Page.javascriptDialogOpening') this.#onOpened(params as DialogOpening);
      if (method === 'Page.javascriptDialogClosed') this.#onClosed();
    });
    // Commands run in order, and a blocked page would not answer this one: don't wait for it.
    const isReady = session.attach().then(() => void session.send('Page.enable').catch(() => {}));
    isReady.catch(() => {});
    const stop = () => {
      stopListening();
      session.detach();
    };
    return { session, isReady, stop };
  }

  #onOpened({ type, message = '', defaultPrompt }: DialogOpening): void {
    // The runtime accepts these by itself.
    if (type === 'beforeunload') return;
    const dialog = { id: randomUUID(), type, message, defaultValue: defaultPrompt || undefined };
    const release = this.#retain();
    this.#onClosed();
    this.#open = { dialog, release };
    for (const interrupt of this.#interruptions) interrupt();
  }

  #onClosed(): void {
    const open = this.#open;
    this.#open = undefined;
    open?.release();
  }
}

interface DialogOpening {
  type: PendingDialog['type'] | 'beforeunload';
  message?: string;
  defaultPrompt?: string;
}
