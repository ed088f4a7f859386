// One running MCP server: its process tree, and JSON-RPC over its standard input and output.
import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { guardTree, killProcessTree, startTree, stopTree } from '@kivostrell/node-kit/process-tree';
import { withoutModelKeys } from '../../contracts/engine/model-keys.ts';
import { isRecord } from '../../contracts/records.ts';
import { appFilesDir } from '../app-home/app-files-dir.ts';
import { getBundledNodeSpawn } from '../install/bundled-node.ts';
import { INTERNAL_ERROR, METHOD_NOT_FOUND } from './errors.ts';
import { ServerOutput } from './server-output.ts';
import { buildSignal, type KivoIpcPayload } from './stdout-routing.ts';
import type { ServerEntry } from './tool-declarations.ts';

const endGraceMs = 1000;
/** A descendant that left the process group may hold the pipes open forever. */
const drainMs = 500;

export interface RpcReply {
  result?: unknown;
  error?: unknown;
}

export interface ServerExit {
  code: number | null;
  signal: string | null;
  /** True if the desktop asked the server to end. */
  isIntended: boolean;
  /** Why the desktop killed it, or why it could not be started. */
  failure: string | undefined;
  stderr: string;
}

interface ServerProcessOptions {
  appId: string;
  entry: ServerEntry;
  onKivoIpc(payload: KivoIpcPayload): void;
  /** Runs before the pending requests are failed. */
  onExit(exit: ServerExit): void;
}

export class ServerProcess {
  readonly appId: string;
  readonly entry: ServerEntry;
  readonly #child: ChildProcessWithoutNullStreams;
  readonly #output: ServerOutput;
  readonly #onExit: ServerProcessOptions['onExit'];
  readonly #pending = new Map<unknown, (reply: RpcReply | undefined) => void>();
  readonly #ended = Promise.withResolvers<void>();
  #nextId = 1;
  #silentSince = 0;
  #state: 'running' | 'ending' | 'ended' = 'running';
  #isIntended = false;
  #failure: string | undefined;

  constructor({ appId, entry, onKivoIpc, onExit }: ServerProcessOptions) {
    this.appId = appId;
    this.entry = entry;
    this.#onExit = onExit;
    const node = getBundledNodeSpawn();
    // What it saves beside its script is gone with the next update or merge.
    const filesDir = appFilesDir(appId);
    mkdirSync(filesDir, { recursive: true });
    const env = {
      ...withoutModelKeys(process.env),
      ...node.env,
      KIVOSTRELL_APP_FILES: filesDir,
    };
    const child = startTree(node.bin, [entry.script], { cwd: entry.folder, env });
    guardTree(child);
    this.#child = child;
    this.#output = new ServerOutput(appId, child, {
      onMessage: (message) => this.#receive(message),
      onKivoIpc,
      onFlood: () => this.kill('it flooded its output'),
    });
    child.on('error', (error) => {
      if (child.pid !== undefined) return;
      this.#failure = error.message;
      this.#finish();
    });
    // The last replies may still be in the pipe when the process exits.
    child.on('exit', () => {
      this.kill();
      setTimeout(() => this.#finish(), drainMs).unref();
    });
    child.on('close', () => this.#finish());
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  /** False from the moment that it is ending. */
  get isAlive(): boolean {
    return this.#state === 'running';
  }

  get isBusy(): boolean {
    return this.#pending.size > 0;
  }

  /** For how long the server has had requests and sent no message. */
  get silentMs(): number {
    return performance.now() - this.#silentSince;
  }

  get ended(): Promise<void> {
    return this.#ended.promise;
  }

  /** Resolves to undefined if no reply comes in time. */
  request(method: string, params: object, timeoutMs: number): Promise<RpcReply | undefined> {
    if (this.#state === 'ended') return Promise.resolve(this.#exitReply());
    const id = this.#nextId++;
    if (!this.isBusy) this.#silentSince = performance.now();
    return new Promise((resolve) => {
      const settle = (reply: RpcReply | undefined) => {
        clearTimeout(timer);
        this.#pending.delete(id);
        resolve(reply);
      };
      this.#write({ id, method, params });
      const timer = setTimeout(() => {
        this.notify('notifications/cancelled', { requestId: id, reason: 'timeout' });
        settle(undefined);
      }, timeoutMs);
      this.#pending.set(id, settle);
    });
  }

  notify(method: string, params?: object): void {
    this.#write({ method, params });
  }

  signal(name: 'SIGSTOP' | 'SIGCONT'): void {
    if (this.pid && this.isAlive) process.kill(this.pid, name);
  }

  /** Asks the server to end, and kills whatever is left of its tree after a grace period. */
  end(): Promise<void> {
    if (!this.isAlive) return this.ended;
    this.#isIntended = true;
    this.#state = 'ending';
    this.#child.stdin.end(buildSignal('shutdown'));
    void stopTree(this.#child, { graceMs: endGraceMs });
    return this.ended;
  }

  /** Kills the whole tree at once. With a `failure`, the exit counts as a crash. */
  kill(failure?: string): void {
    if (this.#state === 'ended') return;
    this.#state = 'ending';
    this.#failure ??= failure;
    killProcessTree(this.#child, true);
  }

  #write(message: object): void {
    const { stdin } = this.#child;
    if (stdin.writable) stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
  }

  #receive(message: unknown): boolean {
    if (!isRecord(message)) return false;
    this.#silentSince = performance.now();
    const { id, method } = message;
    if (method === undefined) {
      const settle = this.#pending.get(id);
      settle?.(message);
      return settle !== undefined;
    }
    // The server's own requests count their ids separately from ours.
    if (id === undefined) return false;
    const error = { code: METHOD_NOT_FOUND, message: 'Method not found' };
    this.#write(method === 'ping' ? { id, result: {} } : { id, error });
    return false;
  }

  #finish(): void {
    if (this.#state === 'ended') return;
    this.#state = 'ended';
    const { exitCode: code, signalCode: signal } = this.#child;
    const stderr = this.#output.close();
    this.#onExit({ code, signal, isIntended: this.#isIntended, failure: this.#failure, stderr });
    for (const settle of [...this.#pending.values()]) settle(this.#exitReply());
    this.#ended.resolve();
  }

  #exitReply(): RpcReply {
    const { exitCode, signalCode } = this.#child;
    const message = this.#failure ?? `server exited code=${exitCode} signal=${signalCode}`;
    return { error: { code: INTERNAL_ERROR, message } };
  }
}
