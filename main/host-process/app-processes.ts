// The processes of one open app. Each app has its own, so the id of another app's stream or daemon
// is simply unknown here.
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { guardTree, startTree, stopTree, whenTreeEnded } from '@kivostrell/node-kit/process-tree';
import { BridgeError } from '../../contracts/app-bridge/errors.ts';
import type { PageEvents } from '../../contracts/app-bridge/page-messages.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { beginAppWork } from '../app-home/app-work.ts';
import type { Launch } from './launch.ts';
import { ProcessStream } from './process-stream.ts';
import { type ReadyCondition, startReadyProbe } from './ready-probe.ts';
import { runOnce } from './run-once.ts';

export type SendEvent = <E extends keyof PageEvents>(event: E, data: PageEvents[E]) => void;

export const STOP_GRACE_MS = 2000;
const replayRetentionMs = 30_000;

interface Daemon {
  child: ChildProcess;
  startedAt: number;
  killing: boolean;
}

export class AppProcesses {
  readonly #appId: string;
  readonly #lifetime = new AbortController();
  /** Each with its stop function. A child stays here after its exit while descendants live on. */
  readonly #trees = new Map<ChildProcess, () => Promise<void>>();
  readonly #streams = new Map<string, ProcessStream>();
  readonly #daemons = new Map<string, Daemon>();

  constructor(appId: string) {
    this.#appId = appId;
  }

  /** Aborted when the processes are ended; nothing can be started after that. */
  get signal(): AbortSignal {
    return this.#lifetime.signal;
  }

  get isBusy(): boolean {
    return this.#trees.size > 0;
  }

  run(launch: Launch, timeoutMs: number) {
    return runOnce(this.#start(launch), timeoutMs);
  }

  startStream(launch: Launch, send: SendEvent, ttlMs?: number): ProcessStream {
    const stream = new ProcessStream(this.#start(launch), (event) => send('process:stream', event));
    this.#streams.set(stream.threadId, stream);
    const expiry = ttlMs && setTimeout(() => stream.abort({ graceMs: STOP_GRACE_MS }), ttlMs);
    void stream.ended.then(() => {
      clearTimeout(expiry);
      setTimeout(() => this.#streams.delete(stream.threadId), replayRetentionMs).unref();
    });
    return stream;
  }

  findStream(threadId: string): ProcessStream | undefined {
    return this.#streams.get(threadId);
  }

  async startDaemon(daemonId: string, launch: Launch, send: SendEvent, ready?: ReadyCondition) {
    if (this.#daemons.has(daemonId)) {
      throw new BridgeError('ALREADY_RUNNING', `The daemon "${daemonId}" is already running`);
    }
    const child = this.#start(launch);
    if (child.pid === undefined) throw (await once(child, 'error'))[0];
    this.#daemons.set(daemonId, { child, startedAt: Date.now(), killing: false });
    child.on('exit', (code, signal) => {
      this.#daemons.delete(daemonId);
      send('host.process.daemon.exit', { daemonId, code, signal });
    });
    child.stdin.end();
    // A full pipe would stall the daemon.
    for (const pipe of [child.stdout, child.stderr]) pipe.on('data', () => {});
    if (ready) {
      void startReadyProbe(child, ready, this.signal).then(
        (outcome) => send('host.process.daemon.ready', { daemonId, ok: true, outcome }),
        (error) =>
          send('host.process.daemon.ready', { daemonId, ok: false, error: messageOf(error) }),
      );
    }
    return { daemonId, pid: child.pid };
  }

  /** Resolves when the daemon has ended; false if there is none or it is being stopped already. */
  async killDaemon(daemonId: string): Promise<boolean> {
    const daemon = this.#daemons.get(daemonId);
    if (!daemon || daemon.killing) return false;
    daemon.killing = true;
    await stopTree(daemon.child, { graceMs: STOP_GRACE_MS });
    return true;
  }

  /** For diagnostics. */
  list() {
    const describe = ({ pid, spawnfile, spawnargs }: ChildProcess) => ({
      appId: this.#appId,
      pid,
      ...(process.platform !== 'win32' && { pgid: pid }),
      command: spawnfile,
      args: spawnargs.slice(1),
    });
    return {
      streams: [...this.#streams.values()]
        .filter(({ isRunning }) => isRunning)
        .map(({ threadId, child, startedAt }) => ({ threadId, ...describe(child), startedAt })),
      daemons: [...this.#daemons].map(([daemonId, { child, ...state }]) => ({
        daemonId,
        ...describe(child),
        ...state,
      })),
    };
  }

  async end(): Promise<void> {
    this.#lifetime.abort();
    await Promise.all([...this.#trees.values()].map((stop) => stop()));
  }

  #start({ command, args, cwd, env }: Launch) {
    // The app may have been closed while its runtime was downloading.
    if (this.signal.aborted) throw new Error('The app has been closed');
    const child = startTree(command, args, { cwd, env });
    guardTree(child);
    const forget = () => {
      this.#trees.delete(child);
      endWork();
    };
    // A merge, discard or update stops the process before it replaces the app's files.
    const stop = () => stopTree(child, { graceMs: STOP_GRACE_MS }).then(forget);
    const endWork = beginAppWork(this.#appId, stop);
    this.#trees.set(child, stop);
    void whenTreeEnded(child).then(forget);
    return child;
  }
}
