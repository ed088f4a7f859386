import type { Connection, ProtocolSession } from './protocol.ts';

interface NewView extends PromiseWithResolvers<ProtocolSession> {
  windowTarget: string;
  create: () => void;
}

/**
 * Attaches to each new page before it runs any script. A view's target does not identify its
 * element, so views are created one at a time.
 */
export class NewTargets {
  #connection: Connection;
  #windows = new Map<string, (session: ProtocolSession) => void>();
  #views: NewView[] = [];
  #knownTargetIds = new Set<string>();
  /**
   * Pages that a page opened and that have no element yet, oldest first, with their openers' ids.
   * They stay paused, and thus make no request, until they are adopted or discarded.
   */
  #popups = new Map<ProtocolSession, string>();

  constructor(connection: Connection) {
    this.#connection = connection;
    connection.browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const session = connection.session(sessionId);
      // A test runner attaches to the browser target, possibly while a view is pending.
      if (targetInfo.type === 'browser') return;
      // Attaching a debugger to an existing page raises this event too. Taking that page for the
      // pending view would give one view's scripts and identity to another.
      if (this.#knownTargetIds.has(targetInfo.targetId)) return;
      this.#knownTargetIds.add(targetInfo.targetId);
      session.onEnd(() => this.#knownTargetIds.delete(targetInfo.targetId));
      const window = this.#windows.get(targetInfo.url);
      if (window) {
        this.#windows.delete(targetInfo.url);
        window(session);
      } else if (targetInfo.type !== 'page' && !targetInfo.openerId && this.#views.length > 0) {
        this.#views.shift()?.resolve(session);
        this.#views[0]?.create();
      } else if (targetInfo.openerId) {
        this.#popups.set(session, targetInfo.openerId);
        session.onEnd(() => this.#popups.delete(session));
      } else {
        session.post('Runtime.runIfWaitingForDebugger');
      }
    });
  }

  watch(): Promise<unknown> {
    return this.#connection.browser.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }, { type: 'webview' }, { type: 'other' }],
    });
  }

  nextWindow(url: string): Promise<ProtocolSession> {
    return new Promise((resolve) => this.#windows.set(url, resolve));
  }

  nextView(windowTarget: string, create: () => void): Promise<ProtocolSession> {
    const view = { windowTarget, create, ...Promise.withResolvers<ProtocolSession>() };
    this.#views.push(view);
    if (this.#views.length === 1) create();
    return view.promise;
  }

  /** Starts no more views in a window, and resolves when the one being created there exists. */
  async finishViews(windowTarget: string): Promise<void> {
    const [current] = this.#views;
    this.#forget((view) => view !== current && view.windowTarget === windowTarget);
    if (current?.windowTarget === windowTarget) await current.promise;
  }

  takePopup(openerId: string): ProtocolSession | undefined {
    const [session] = this.#popups.entries().find(([, id]) => id === openerId) ?? [];
    if (session) this.#popups.delete(session);
    return session;
  }

  /** Rejects the pending views of a compositor that has closed or is reloading. */
  forgetViews(windowTarget: string): void {
    const [first] = this.#views;
    this.#forget((view) => view.windowTarget === windowTarget);
    if (this.#views[0] !== first) this.#views[0]?.create();
  }

  #forget(isLost: (view: NewView) => boolean): void {
    const lost = this.#views.filter(isLost);
    this.#views = this.#views.filter((view) => !isLost(view));
    for (const { reject } of lost) reject(new Error('PAGE_GONE: its window is gone'));
  }
}
