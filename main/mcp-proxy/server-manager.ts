// Owns the apps' MCP servers, at most one per app: starts each on first use, calls its tools, and
// replaces it after a crash or a hang.
import type { ProcessState } from '../../contracts/ipc/apps-index.ts';
import {
  type InvokeEnvelope,
  type InvokeResponse,
  invokeFailure,
} from '../../contracts/mcp/invoke.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { beginAppWork } from '../app-home/app-work.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { getAppVersion } from '../core/app-version.ts';
import { appendCrashLog } from './crash-log.ts';
import { readServerError } from './errors.ts';
import { type FreezeConfig, FreezeManager } from './freeze-manager.ts';
import type { SandboxHeartbeatBroker } from './heartbeat-broker.ts';
import { InvokeDedupCache } from './invoke-dedup.ts';
import { type ServerExit, ServerProcess } from './server-process.ts';
import type { KivoIpcPayload } from './stdout-routing.ts';
import type { ServerEntry } from './tool-declarations.ts';

export const DEFAULT_CALL_TIMEOUT_MS = 30_000;
export const MCP_PROTOCOL_VERSION = '2025-06-18';
const crashLimit = { count: 10, windowMs: 60_000 };

export interface ServerManagerConfig {
  /** Undefined unless the app is installed and ships a server. */
  findEntry(appId: string): ServerEntry | undefined;
  broker: SandboxHeartbeatBroker;
  onKivoIpc(appId: string, payload: KivoIpcPayload): void;
  onState(appId: string, state: ProcessState): void;
  initTimeoutMs: number;
  /** How long a server that missed a deadline has to show that it still works. */
  pingTimeoutMs?: number;
  freeze?: Partial<FreezeConfig>;
}

interface ServerHandle {
  server: ServerProcess;
  /** The time limits of the calls in flight, by invoke id. */
  limits: Map<string, number>;
  /** The check that follows a timeout. New calls wait for its verdict. */
  healthCheck?: Promise<void>;
  endsWhenIdle?: boolean;
}

export class McpServerManager {
  readonly #config: ServerManagerConfig;
  readonly #freezer: FreezeManager;
  readonly #dedup = new InvokeDedupCache();
  /** From spawn to exit. */
  readonly #handles = new Map<string, ServerHandle>();
  readonly #preparing = new Map<string, Promise<ServerHandle>>();
  readonly #crashTimes = new Map<string, number[]>();
  #quitCount = 0;

  constructor(config: ServerManagerConfig) {
    this.#config = config;
    this.#freezer = new FreezeManager(config.onState, config.freeze);
  }

  /** Rejects with the reason if the server cannot be started. */
  async ensureReady(appId: string): Promise<void> {
    await this.#readyHandle(appId);
  }

  /** Never rejects. */
  callToolEnveloped(
    appId: string,
    envelope: InvokeEnvelope,
    timeoutMs = DEFAULT_CALL_TIMEOUT_MS,
  ): Promise<InvokeResponse> {
    return this.#dedup.runOnce(envelope.invokeId, async () => {
      try {
        return await this.#call(await this.#readyHandle(appId), envelope, timeoutMs);
      } catch (error) {
        return invokeFailure(envelope.invokeId, 'SANDBOX_CRASHED', messageOf(error));
      }
    });
  }

  /** Resolves when no process of the app's server is left. Calls in flight fail. */
  async shutdown(appId: string): Promise<void> {
    this.#crashTimes.delete(appId);
    await this.#handles.get(appId)?.server.end();
  }

  /** Like `shutdown`, but the calls in flight finish first. */
  shutdownWhenIdle(appId: string): void {
    const handle = this.#handles.get(appId);
    if (handle?.server.isBusy) handle.endsWhenIdle = true;
    else void this.shutdown(appId);
  }

  /** Gives no grace period: quitting would not wait for its end. */
  async shutdownAll(): Promise<void> {
    this.#quitCount++;
    const servers = [...this.#handles.values()].map(({ server }) => server);
    const ended = servers.map((server) => server.end());
    for (const server of servers) server.kill();
    await Promise.all(ended);
  }

  /** Concurrent callers share one start. */
  #readyHandle(appId: string): Promise<ServerHandle> {
    let preparing = this.#preparing.get(appId);
    if (!preparing) {
      preparing = this.#prepare(appId).finally(() => this.#preparing.delete(appId));
      this.#preparing.set(appId, preparing);
    }
    return preparing;
  }

  async #prepare(appId: string): Promise<ServerHandle> {
    const quitCount = this.#quitCount;
    const known = this.#handles.get(appId);
    if (known) {
      const { server } = known;
      await known.healthCheck;
      const isCurrent = server.entry.stamp === this.#config.findEntry(appId)?.stamp;
      if (server.isAlive && (isCurrent || server.isBusy)) {
        this.#freezer.ensureAwake(server);
        return known;
      }
      await server.end();
    }
    // The lock waits out an install, a merge or a deletion, which move the app's files.
    const handle = await withContainerLock(appId, async () => {
      if (quitCount !== this.#quitCount) throw new Error('the desktop is quitting');
      return this.#spawn(appId);
    });
    await this.#initialize(handle.server);
    return handle;
  }

  #spawn(appId: string): ServerHandle {
    const entry = this.#config.findEntry(appId);
    if (!entry) throw new Error('the app has no server');
    if (this.#recentCrashes(appId).length >= crashLimit.count) {
      throw new Error('the server keeps crashing; try again in a minute');
    }
    const server: ServerProcess = new ServerProcess({
      appId,
      entry,
      onKivoIpc: (payload) => this.#config.onKivoIpc(appId, payload),
      onExit: (exit) => {
        endWork();
        this.#onExit(handle, exit);
      },
    });
    const handle: ServerHandle = { server, limits: new Map() };
    const endWork = beginAppWork(appId, () => this.shutdown(appId));
    this.#handles.set(appId, handle);
    this.#freezer.register(server);
    this.#config.broker.registerSandbox(server);
    return handle;
  }

  async #initialize(server: ServerProcess): Promise<void> {
    const { initTimeoutMs } = this.#config;
    const clientInfo = { name: 'kivostrell', version: getAppVersion() };
    const params = { protocolVersion: MCP_PROTOCOL_VERSION, capabilities: {}, clientInfo };
    const reply = await server.request('initialize', params, initTimeoutMs);
    if (reply && !reply.error) return server.notify('notifications/initialized');
    const failure = reply
      ? `initialize failed: ${readServerError(reply.error).message}`
      : `initialize got no answer within ${initTimeoutMs}ms`;
    server.kill(failure);
    await server.ended;
    throw new Error(failure);
  }

  async #call(
    handle: ServerHandle,
    { invokeId, toolName, args }: InvokeEnvelope,
    timeoutMs: number,
  ): Promise<InvokeResponse> {
    const { server } = handle;
    const lost = Promise.withResolvers<InvokeResponse>();
    const unsubscribe = this.#config.broker.on((event) => {
      if (event.appId !== server.appId || (event.invokeId ?? invokeId) !== invokeId) return;
      const { state, lastSeen, reason = 'sandbox dead' } = event;
      const seen = lastSeen === undefined ? {} : { lastSeen };
      if (state === 'recovering') lost.resolve({ invokeId, state, ...seen });
      if (state === 'dead') {
        lost.resolve({ ...invokeFailure(invokeId, 'SANDBOX_CRASHED', reason), ...seen });
      }
    });
    handle.limits.set(invokeId, timeoutMs);
    try {
      const answered = this.#request(
        handle,
        invokeId,
        { name: toolName, arguments: args },
        timeoutMs,
      );
      return await Promise.race([lost.promise, answered]);
    } finally {
      unsubscribe();
      handle.limits.delete(invokeId);
      if (handle.endsWhenIdle && handle.limits.size === 0) void server.end();
    }
  }

  async #request(
    handle: ServerHandle,
    invokeId: string,
    params: object,
    timeoutMs: number,
  ): Promise<InvokeResponse> {
    const { server } = handle;
    const reply = await server.request('tools/call', params, timeoutMs);
    this.#freezer.ensureAwake(server);
    if (reply?.error) return { invokeId, state: 'error', error: readServerError(reply.error) };
    if (reply) return { invokeId, state: 'ok', result: reply.result };
    // The check could cost the other calls their answers, so it waits until they are as late.
    if (!server.isBusy || server.silentMs >= Math.max(...handle.limits.values())) {
      handle.healthCheck = this.#killIfHung(server);
    }
    return invokeFailure(invokeId, 'HANDLER_TIMEOUT', `handler timeout after ${timeoutMs}ms`);
  }

  /** One slow tool is no reason to lose the server's state, but a blocked server fails every call. */
  async #killIfHung(server: ServerProcess): Promise<void> {
    const reply = await server.request('ping', {}, this.#config.pingTimeoutMs ?? 2000);
    if (!reply) server.kill('it stopped answering');
  }

  #onExit({ server, limits }: ServerHandle, exit: ServerExit): void {
    const { appId } = server;
    const { broker, onState } = this.#config;
    const hasCrashed = !exit.isIntended && exit.code !== 0;
    this.#handles.delete(appId);
    this.#freezer.unregister(server);
    if (hasCrashed) this.#reportCrash(server, exit, [...limits.keys()]);
    broker.unregisterSandbox(appId);
    onState(appId, hasCrashed ? 'dead' : 'not_spawned');
  }

  #reportCrash({ appId, pid }: ServerProcess, exit: ServerExit, invokeIds: string[]): void {
    const { code, signal, failure, stderr } = exit;
    if (code !== null || failure) {
      appendCrashLog({
        ts: new Date().toISOString(),
        app_id: appId,
        reason: failure ?? 'non_zero_exit',
        pid,
        exit_code: code,
        signal,
        last_stderr: stderr,
      });
    }
    const crashTimes = [...this.#recentCrashes(appId), performance.now()];
    this.#crashTimes.set(appId, crashTimes);
    const { broker } = this.#config;
    if (crashTimes.length >= crashLimit.count) broker.markDead(appId, 'the server keeps crashing');
    else if (failure) broker.markDead(appId, `the server was ended: ${failure}`);
    else broker.markRecovering(appId, `server exited code=${code} signal=${signal}`, invokeIds);
  }

  #recentCrashes(appId: string): number[] {
    const since = performance.now() - crashLimit.windowMs;
    return (this.#crashTimes.get(appId) ?? []).filter((time) => time > since);
  }
}
