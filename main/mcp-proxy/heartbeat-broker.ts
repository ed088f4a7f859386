// Tells running calls, the engine and the shell whether each app's server is alive.
import type { RecoveryEventLite } from '@kivostrell/kivoagent';
import type { SandboxHeartbeatEvent } from '../../contracts/ipc/app-tools.ts';
import { messageOf } from '../../contracts/message-of.ts';
import type { ViewCompanion } from '../app-views/companion.ts';
import type { AppViewEntry } from '../app-views/view-entry.ts';
import { pushToShell } from '../ipc/push.ts';

const TICK_INTERVAL_MS = 30_000;
const STALENESS_THRESHOLD_MS = 35_000;

interface SandboxRegistration {
  readonly appId: string;
  readonly pid: number | undefined;
  readonly isAlive: boolean;
}

interface Watched {
  sandbox: SandboxRegistration;
  lastSeen: number;
  timer: NodeJS.Timeout;
}

type Listener = (event: SandboxHeartbeatEvent) => void;

let broker: SandboxHeartbeatBroker | undefined;
export const getSandboxHeartbeatBroker = () => (broker ??= new SandboxHeartbeatBroker());

export class SandboxHeartbeatBroker {
  readonly #watched = new Map<string, Watched>();
  readonly #listeners = new Set<Listener>();
  readonly #crashedPages = new Set<string>();

  on(listener: Listener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  registerSandbox(sandbox: SandboxRegistration): void {
    this.unregisterSandbox(sandbox.appId);
    const timer = setInterval(() => this.probe(sandbox.appId), TICK_INTERVAL_MS).unref();
    this.#watched.set(sandbox.appId, { sandbox, lastSeen: Date.now(), timer });
  }

  unregisterSandbox(appId: string): void {
    clearInterval(this.#watched.get(appId)?.timer);
    this.#watched.delete(appId);
  }

  probe(appId: string): SandboxHeartbeatEvent {
    const watched = this.#watched.get(appId);
    if (!watched) return this.#report(appId, 'dead', 'no server is running');
    if (watched.sandbox.isAlive) {
      watched.lastSeen = Date.now();
      return this.#emit({ appId, state: 'alive', ts: Date.now(), pid: watched.sandbox.pid });
    }
    return Date.now() - watched.lastSeen > STALENESS_THRESHOLD_MS
      ? this.#report(appId, 'dead', `no sign of life for over ${STALENESS_THRESHOLD_MS}ms`)
      : this.#report(appId, 'recovering', 'the probe failed');
  }

  /** Emits one event for each call in flight, or one for the app if there is none. */
  markRecovering(appId: string, reason: string, invokeIds: readonly string[]): void {
    if (invokeIds.length === 0) this.#report(appId, 'recovering', reason);
    for (const invokeId of invokeIds) this.#report(appId, 'recovering', reason, invokeId);
  }

  /** For the shell only: a page's crash says nothing about the calls that the app's server runs. */
  attachPage({ appId, wcSafe }: AppViewEntry): ViewCompanion {
    const push = (fields: Pick<SandboxHeartbeatEvent, 'state' | 'reason'>) =>
      pushToShell('kivoagent:mcp:sandbox-heartbeat', { appId, ts: Date.now(), ...fields });
    wcSafe.on('crashed', ({ reason }) => {
      this.#crashedPages.add(appId);
      push({ state: 'recovering', reason: `the page has gone (${reason})` });
    });
    return {
      // In the view that replaces the crashed one.
      onLoadEnded: () => this.#crashedPages.delete(appId) && push({ state: 'alive' }),
    };
  }

  markDead(appId: string, reason: string): void {
    this.#report(appId, 'dead', reason);
  }

  /** For the shell only: the listeners here are where the engine's knowledge came from. */
  notifyRecoveryEvent(event: RecoveryEventLite): void {
    const { app_id: appId } = event;
    const push = (fields: Omit<SandboxHeartbeatEvent, 'appId' | 'ts'>) =>
      pushToShell('kivoagent:mcp:sandbox-heartbeat', { appId, ts: Date.now(), ...fields });
    if (event.kind === 'alive') push({ state: 'alive' });
    else if (event.kind === 'fatal') push({ state: 'dead', reason: event.reason });
    else push({ state: 'recovering', invokeId: event.invokeId, lastSeen: event.lastSeen });
  }

  #report(appId: string, state: 'recovering' | 'dead', reason: string, invokeId?: string) {
    const lastSeen = this.#watched.get(appId)?.lastSeen;
    return this.#emit({ appId, state, ts: Date.now(), invokeId, lastSeen, reason });
  }

  #emit(event: SandboxHeartbeatEvent): SandboxHeartbeatEvent {
    for (const listener of [...this.#listeners]) {
      try {
        listener(event);
      } catch (error) {
        console.warn('[sandbox-heartbeat] listener threw:', messageOf(error));
      }
    }
    pushToShell('kivoagent:mcp:sandbox-heartbeat', event);
    return event;
  }
}
