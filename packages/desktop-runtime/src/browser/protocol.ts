// The DevTools protocol over two pipes: JSON messages, each terminated by a NUL byte.
import type { Readable, Writable } from 'node:stream';
import type { Remove } from '../interface.ts';

// biome-ignore lint/suspicious/noExplicitAny: every command and event has a shape of its own
export type Params = Record<string, any>;
type Listener = (params: Params) => void;

interface Waiting {
  method: string;
  sessionId?: string;
  resolve: (result: Params) => void;
  reject: (error: Error) => void;
}

export class Connection {
  #output: Writable;
  #rest: string[] = [];
  #lastId = 0;
  #waiting = new Map<number, Waiting>();
  #sessions = new Map<string, ProtocolSession>();
  isClosed = false;
  /** The browser itself; all other sessions belong to one page or frame. */
  readonly browser = new ProtocolSession(this, undefined);

  constructor(input: Readable, output: Writable) {
    this.#output = output;
    output.on('error', () => this.close());
    input.on('error', () => this.close());
    input.setEncoding('utf8');
    input.on('data', (chunk: string) => this.#read(chunk));
    input.on('close', () => this.close());
  }

  send(method: string, params: Params | undefined, sessionId?: string): Promise<Params> {
    return new Promise((resolve, reject) =>
      this.ask({ method, resolve, reject }, params, sessionId),
    );
  }

  /**
   * Calls back before any later message is read; with a promise, events could overtake the
   * response.
   */
  ask(waiting: Waiting, params: Params | undefined, sessionId?: string): void {
    const { method, reject } = waiting;
    if (this.isClosed) {
      reject(new Error(`${method}: the browser is gone`));
      return;
    }
    const id = ++this.#lastId;
    this.#waiting.set(id, { ...waiting, sessionId });
    this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
  }

  session(id: string): ProtocolSession {
    const session = this.#sessions.get(id) ?? new ProtocolSession(this, id);
    this.#sessions.set(id, session);
    return session;
  }

  /** A second session with the browser target, with independent settings. */
  async attachToBrowser(): Promise<ProtocolSession> {
    return this.session((await this.browser.send('Target.attachToBrowserTarget')).sessionId);
  }

  async attachTo(targetId: string): Promise<ProtocolSession> {
    const { sessionId } = await this.browser.send('Target.attachToTarget', {
      targetId,
      flatten: true,
    });
    return this.session(sessionId);
  }

  close(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    for (const { method, reject } of this.#waiting.values()) {
      reject(new Error(`${method}: the browser is gone`));
    }
    this.#waiting.clear();
    for (const session of this.#sessions.values()) session.end();
    this.#sessions.clear();
  }

  /** The browser never responds to commands for a page that has closed or crashed. */
  #rejectPending(sessionId: string): void {
    for (const [id, waiting] of this.#waiting) {
      if (waiting.sessionId !== sessionId) continue;
      this.#waiting.delete(id);
      waiting.reject(new Error(`${waiting.method}: the page is gone`));
    }
  }

  #read(chunk: string): void {
    let start = 0;
    for (let end = chunk.indexOf('\0'); end >= 0; end = chunk.indexOf('\0', start)) {
      this.#rest.push(chunk.slice(start, end));
      const text = this.#rest.length === 1 ? (this.#rest[0] as string) : this.#rest.join('');
      this.#rest = [];
      start = end + 1;
      this.#receive(JSON.parse(text));
    }
    if (start < chunk.length) this.#rest.push(chunk.slice(start));
  }

  #receive(message: Params): void {
    if (message.id !== undefined) {
      const waiting = this.#waiting.get(message.id);
      this.#waiting.delete(message.id);
      if (message.error) {
        waiting?.reject(new Error(`${waiting.method}: ${message.error.message}`));
      } else {
        waiting?.resolve(message.result);
      }
      return;
    }
    const session = message.sessionId ? this.#sessions.get(message.sessionId) : this.browser;
    if (message.method === 'Inspector.targetCrashed') this.#rejectPending(message.sessionId);
    if (message.method === 'Target.attachedToTarget') {
      this.session(message.params.sessionId).targetId = message.params.targetInfo.targetId;
    }
    if (message.method === 'Target.detachedFromTarget') {
      const { sessionId } = message.params;
      const gone = this.#sessions.get(sessionId);
      this.#sessions.delete(sessionId);
      this.#rejectPending(sessionId);
      gone?.end();
    }
    session?.emit(message.method, message.params);
  }
}

/** A protocol session with the browser, a page or a frame. */
export class ProtocolSession {
  readonly id: string | undefined;
  #connection: Connection;
  #listeners = new Map<string, Set<Listener>>();
  #everyListeners = new Set<(method: string, params: Params) => void>();
  #endListeners = new Set<() => void>();
  targetId = '';
  isEnded = false;

  constructor(connection: Connection, id: string | undefined) {
    this.#connection = connection;
    this.id = id;
  }

  send(method: string, params?: Params): Promise<Params> {
    if (this.isEnded) return Promise.reject(new Error(`${method}: the page is gone`));
    return this.#connection.send(method, params, this.id);
  }

  /** Fire and forget: for commands that may fail harmlessly, such as on a page that is closing. */
  post(method: string, params?: Params): void {
    this.send(method, params).catch(() => {});
  }

  detach(): Promise<Params> {
    return this.#connection.send('Target.detachFromTarget', { sessionId: this.id });
  }

  on(method: string, listener: Listener): Remove {
    const listeners = this.#listeners.get(method) ?? new Set();
    this.#listeners.set(method, listeners.add(listener));
    return () => {
      listeners.delete(listener);
    };
  }

  onEvery(listener: (method: string, params: Params) => void): Remove {
    this.#everyListeners.add(listener);
    return () => {
      this.#everyListeners.delete(listener);
    };
  }

  onEnd(listener: () => void): Remove {
    this.#endListeners.add(listener);
    return () => {
      this.#endListeners.delete(listener);
    };
  }

  emit(method: string, params: Params): void {
    for (const listener of [...(this.#listeners.get(method) ?? [])]) listener(params);
    for (const listener of [...this.#everyListeners]) listener(method, params);
  }

  end(): void {
    if (this.isEnded) return;
    this.isEnded = true;
    for (const listener of [...this.#endListeners]) listener();
  }
}
