import type { Connection, ProtocolSession } from './protocol.ts';

interface NewView {
  windowTarget: string;
  create: () => void;
  resolve: (session: ProtocolSession) => void;
  reject: (error: Error) => void;
}

/**
 * Catches each new page before it runs anything. A view's page does not tell which element it
 * belongs to, so views are made one after the other.
 */
export class NewTargets {
  #connection: Connection;
  #windows = new Map<string, (session: ProtocolSession) => void>();
  #views: NewView[] = [];

  constructor(connection: Connection) {
    this.#connection = connection;
    connection.browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const session = connection.session(sessionId);
      // A test runner that connects attaches to the browser itself, perhaps while a view is awaited.
      if (targetInfo.type === 'browser') return;
      const window = this.#windows.get(targetInfo.url);
      if (window) {
        this.#windows.delete(targetInfo.url);
        window(session);
      } else if (targetInfo.type !== 'page' && !targetInfo.openerId && this.#views.length > 0) {
        this.#views.shift()?.resolve(session);
        this.#views[0]?.create();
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

  /** The session comes while the page still waits to run. */
  nextWindow(url: string): Promise<ProtocolSession> {
    return new Promise((resolve) => this.#windows.set(url, resolve));
  }

  nextView(windowTarget: string, create: () => void): Promise<ProtocolSession> {
    return new Promise((resolve, reject) => {
      this.#views.push({ windowTarget, create, resolve, reject });
      if (this.#views.length === 1) create();
    });
  }

  /** The window's page is gone or begins anew: what it was still making never comes. */
  forgetViews(windowTarget: string): void {
    const [first] = this.#views;
    const lost = this.#views.filter((view) => view.windowTarget === windowTarget);
    this.#views = this.#views.filter((view) => view.windowTarget !== windowTarget);
    for (const { reject } of lost) reject(new Error('PAGE_GONE: its window is gone'));
    if (this.#views[0] !== first) this.#views[0]?.create();
  }
}
