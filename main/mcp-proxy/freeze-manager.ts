// Takes idle servers off the processor. They keep their memory, so waking one costs a signal and no
// restart. Windows cannot stop a process; there an idle server is ended.
import { messageOf } from '../../contracts/message-of.ts';

export interface FreezeConfig {
  idleMs: number;
  tickMs: number;
  policy: 'suspend' | 'kill';
}

interface FreezableServer {
  readonly appId: string;
  readonly pid: number | undefined;
  /** A server with pending requests is never idle, however long they take. */
  readonly isBusy: boolean;
  signal(name: 'SIGSTOP' | 'SIGCONT'): void;
  end(): unknown;
}

type ManagedState = 'running' | 'frozen';

const platformConfig: FreezeConfig =
  process.platform === 'win32'
    ? { idleMs: 300_000, tickMs: 15_000, policy: 'kill' }
    : { idleMs: 60_000, tickMs: 15_000, policy: 'suspend' };

export class FreezeManager {
  readonly #managed = new Map<FreezableServer, { state: ManagedState; lastActivity: number }>();
  readonly #onState: (appId: string, state: ManagedState) => void;
  readonly #config: FreezeConfig;
  /** Runs only while there are servers. */
  #timer: NodeJS.Timeout | undefined;

  constructor(
    onState: (appId: string, state: ManagedState) => void,
    config: Partial<FreezeConfig> = {},
  ) {
    this.#onState = onState;
    this.#config = { ...platformConfig, ...config };
  }

  register(server: FreezableServer): void {
    this.#setState(server, 'running');
    this.#timer ??= setInterval(() => this.#tick(), this.#config.tickMs).unref();
  }

  unregister(server: FreezableServer): void {
    this.#managed.delete(server);
    if (this.#managed.size > 0) return;
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  /** Records activity, and continues the server if it is frozen. */
  ensureAwake(server: FreezableServer): void {
    const record = this.#managed.get(server);
    if (!record) return;
    record.lastActivity = performance.now();
    if (record.state === 'running') return;
    server.signal('SIGCONT');
    this.#setState(server, 'running');
  }

  #tick(): void {
    const { idleMs, policy } = this.#config;
    for (const [server, { state, lastActivity }] of this.#managed) {
      if (state !== 'running' || server.isBusy || performance.now() - lastActivity < idleMs)
        continue;
      if (policy === 'suspend') this.#freeze(server);
      else this.#endIdle(server);
    }
  }

  #freeze(server: FreezableServer): void {
    try {
      server.signal('SIGSTOP');
      this.#setState(server, 'frozen');
    } catch (error) {
      console.warn(`[freeze-manager] SIGSTOP failed for ${server.appId}:`, messageOf(error));
    }
  }

  #endIdle(server: FreezableServer): void {
    console.log(`[freeze-manager] windows: fallback to kill-on-idle for ${server.appId}`);
    this.unregister(server);
    server.end();
  }

  #setState(server: FreezableServer, state: ManagedState): void {
    this.#managed.set(server, { state, lastActivity: performance.now() });
    this.#onState(server.appId, state);
  }
}
