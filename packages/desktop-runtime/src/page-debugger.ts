import type { ProtocolSession } from './browser/protocol.ts';
import type { PageDebugger } from './interface.ts';
import { Listeners } from './listeners.ts';

type Events = { message: { method: string; params: unknown }; detached: string };

/** A protocol session separate from the runtime's own, so that neither disturbs the other. */
export class DebuggerAttachment extends Listeners<Events> implements PageDebugger {
  #open: () => Promise<ProtocolSession>;
  #session: ProtocolSession | undefined;
  #isOpening = false;

  constructor(open: () => Promise<ProtocolSession>) {
    super();
    this.#open = open;
  }

  get isAttached(): boolean {
    return this.#isOpening || this.#session !== undefined;
  }

  async attach(): Promise<void> {
    if (this.isAttached) throw new Error('DEBUGGER_BUSY: the page already has a debugger');
    this.#isOpening = true;
    try {
      const session = await this.#open();
      this.#session = session;
      session.onEvery((method, params) => this.emit('message', { method, params }));
      session.onEnd(() => {
        if (this.#session !== session) return;
        this.#session = undefined;
        this.emit('detached', 'target closed');
      });
    } finally {
      this.#isOpening = false;
    }
  }

  async detach(): Promise<void> {
    const session = this.#session;
    if (!session) return;
    this.#session = undefined;
    this.emit('detached', 'canceled by user');
    await session.detach().catch(() => {});
  }

  async send<T>(method: string, params?: object): Promise<T> {
    if (!this.#session) throw new Error('DEBUGGER_DETACHED: attach the debugger first');
    return (await this.#session.send(method, params)) as T;
  }
}
