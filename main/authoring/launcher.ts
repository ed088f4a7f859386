import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isProcessAlive } from '@kivostrell/node-kit/process-tree';
import {
  PORT_FILENAME,
  readPortFile,
  removePortFileOf,
  type SdkIframePortFile,
} from '../../contracts/authoring/port-file.ts';
import {
  findIdentityMismatches,
  readSdkIframeServerHealth,
  serverUrl,
} from '../../contracts/authoring/server-identity.ts';
import type {
  SdkIframeServerIdentity,
  SdkIframeServerInfo,
} from '../../contracts/authoring/server-routes.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { getBundledNodeSpawn } from '../install/bundled-node.ts';
import { chooseAgent } from './agent-choice.ts';
import { getExpectedIdentity, readExplicitSdkPort, SERVER_ENTRY_NAME } from './installation.ts';
import { createLauncherLog } from './launcher-log.ts';
import { endServer, ServerProcess } from './server-process.ts';

const pollMs = 10;
const adoptedCheckMs = 2000;
/** Each waits up to five seconds for a response. */
const maxHealthRetries = 2;

interface LauncherOptions {
  userData: string;
  env: NodeJS.ProcessEnv;
  /** Applies to the port file and to the first healthy response, each. */
  startTimeoutMs?: number;
}

/** Keeps exactly one authoring server running for this user-data folder. */
export class AuthoringLauncher {
  readonly #userData: string;
  readonly #env: NodeJS.ProcessEnv;
  readonly #startTimeoutMs: number;
  readonly #portFile: string;
  readonly #log: (line: string) => void;
  /** The server that was last found healthy, spawned or adopted. */
  #current: SdkIframePortFile | undefined;
  #child: ServerProcess | undefined;
  #starting: { result: Promise<SdkIframeServerInfo>; stop: AbortController } | undefined;

  constructor({ userData, env, startTimeoutMs = 20_000 }: LauncherOptions) {
    this.#userData = userData;
    this.#env = env;
    this.#startTimeoutMs = startTimeoutMs;
    this.#portFile = join(userData, PORT_FILENAME);
    this.#log = createLauncherLog(userData);
  }

  /** False for an adopted server. */
  get isOwnedRunning(): boolean {
    return this.#child?.isRunning ?? false;
  }

  /** Concurrent callers share one start. */
  start(): Promise<SdkIframeServerInfo> {
    if (!this.#starting) {
      const stop = new AbortController();
      const result = this.#start(stop.signal).finally(() => {
        this.#starting = undefined;
      });
      this.#starting = { result, stop };
    }
    return this.#starting.result;
  }

  /** Takes over the server of an earlier desktop, if there is one. `stop` then ends it. */
  async adopt(): Promise<void> {
    if (!this.#starting) await this.#adopt(getExpectedIdentity(this.#userData, this.#env));
  }

  /** Ends an adopted server too, and a start in flight. Never fails. */
  async stop(reason: string): Promise<void> {
    const callsite = new Error().stack?.split('\n')[2]?.trim();
    this.#log(`[stop] reason=${reason} callsite=${callsite}`);
    this.#starting?.stop.abort(new Error(`SDK iframe server was stopped: ${reason}`));
    await this.#endServer();
  }

  async #start(signal: AbortSignal): Promise<SdkIframeServerInfo> {
    const identity = getExpectedIdentity(this.#userData, this.#env);
    const known = this.#current;
    const reused = known && (await this.#check(known, identity));
    if (reused) {
      this.#log(`[reuse] healthy compatible port=${known.port}`);
      return reused;
    }
    const explicitPort = readExplicitSdkPort(this.#env.KIVO_SDK_IFRAME_PORT);
    // Two servers on one run store would each take the other's runs for interrupted ones.
    await this.#endServer();
    return (await this.#adopt(identity)) ?? (await this.#spawn(identity, explicitPort, signal));
  }

  async #adopt(identity: SdkIframeServerIdentity): Promise<SdkIframeServerInfo | undefined> {
    const published = readPortFile(this.#portFile);
    if (!published) return undefined;
    const { port, pid } = published;
    const info = isProcessAlive(pid) && (await this.#check(published, identity));
    if (!info) {
      await this.#endReplaced(published, identity);
      this.#log(`[adopt] stale/incompatible port-file port=${port} pid=${pid}; removing`);
      removePortFileOf(this.#portFile, pid);
      return undefined;
    }
    console.log(`[sdk-iframe] server already listening on 127.0.0.1:${port}`);
    this.#log(`[adopt] existing healthy server port=${port} pid=${pid}`);
    this.#current = published;
    // Forget the id when the process ends, or `stop` might signal its next owner.
    const timer = setInterval(() => {
      if (isProcessAlive(pid)) return;
      clearInterval(timer);
      this.#forget(pid);
    }, adoptedCheckMs).unref();
    return info;
  }

  /**
   * Ends the server of another installed version that works in the same folders. It would go on with its
   * run while the user already continues that run here.
   */
  async #endReplaced(record: SdkIframePortFile, identity: SdkIframeServerIdentity): Promise<void> {
    const { pid } = record;
    const health = isProcessAlive(pid) ? await readSdkIframeServerHealth(record) : undefined;
    const { discoveryPath, appDataRoot, stagingRoot } = identity;
    const folders = { discoveryPath, appDataRoot, stagingRoot };
    if (health?.pid !== pid || findIdentityMismatches(health, folders).length > 0) return;
    this.#log(`[adopt] ending the server of another version pid=${pid}`);
    await endServer(pid);
  }

  async #spawn(
    identity: SdkIframeServerIdentity,
    explicitPort: number | undefined,
    signal: AbortSignal,
  ): Promise<SdkIframeServerInfo> {
    const { serverDir, kivostrellCli } = identity;
    const agentEnv = await chooseAgent(this.#env, this.#log);
    signal.throwIfAborted();
    const entry = join(serverDir, SERVER_ENTRY_NAME);
    if (!existsSync(entry)) throw new Error(`SDK iframe server not found at ${serverDir}`);
    prepareStorage(identity);
    rmSync(this.#portFile, { force: true });
    this.#log(
      `[start] explicitPort=${explicitPort ?? 'auto(0)'} portFile=${this.#portFile} serverDir=${serverDir} cli=${kivostrellCli}`,
    );
    const node = getBundledNodeSpawn();
    this.#log(`[node] source=${node.source} bin=${node.bin}`);
    const env = {
      ...this.#env,
      ...node.env,
      ...agentEnv,
      ...this.#serverEnv(identity, explicitPort),
    };
    const child = new ServerProcess({ bin: node.bin, entry, cwd: serverDir, env, log: this.#log });
    this.#child = child;
    void child.closed.then(() => this.#forget(child.pid));

    const record = await this.#waitFor(child, 'reported no port in time', () => {
      const published = readPortFile(this.#portFile);
      return published?.pid === child.pid ? published : undefined;
    });
    const { port, token } = record;
    const { agent } = await this.#waitFor(child, `did not become healthy on port ${port}`, () =>
      readSdkIframeServerHealth(record),
    );
    const url = serverUrl(port);
    console.log(`[sdk-iframe] server ready on ${url}`);
    this.#log(`[ready] ${url}`);
    this.#current = record;
    return { url, token, agent };
  }

  /** Replacing a server ends its runs, so one that a busy machine slows down gets more time. */
  async #check(
    record: SdkIframePortFile,
    identity: SdkIframeServerIdentity,
  ): Promise<SdkIframeServerInfo | undefined> {
    const { port, pid, token } = record;
    let health = await readSdkIframeServerHealth(record);
    for (let retry = 0; !health && retry < maxHealthRetries && isProcessAlive(pid); retry++) {
      this.#log(`[health] no response yet port=${port} pid=${pid}`);
      health = await readSdkIframeServerHealth(record);
    }
    if (health?.pid !== pid || findIdentityMismatches(health, identity).length > 0) {
      return undefined;
    }
    return { url: serverUrl(port), token, agent: health.agent };
  }

  #serverEnv(identity: SdkIframeServerIdentity, port = 0): NodeJS.ProcessEnv {
    return {
      PORT: String(port),
      KIVOSTRELL_SDK_PORT_FILE: this.#portFile,
      STRICT_APP_ID: '1',
      SDK_PERMISSION_MODE: this.#env.SDK_PERMISSION_MODE || 'bypassPermissions',
      KIVOSTRELL_ROOT: identity.kivostrellRoot,
      KIVOSTRELL_CLI: identity.kivostrellCli,
      KIVOSTRELL_APP_DATA_ROOT: identity.appDataRoot,
      KIVOSTRELL_STAGING_ROOT: identity.stagingRoot,
      KIVOSTRELL_DISCOVERY_PATH: identity.discoveryPath,
      KIVOSTRELL_USER_DATA_DIR: this.#userData,
      KIVOSTRELL_LEDGER_DIR: this.#userData,
      KIVO_SDK_REQUIRE_BASE: identity.requireBase,
    };
  }

  /** Polls for a value. If the child exits or time runs out, ends it and throws with its output. */
  async #waitFor<Value>(
    child: ServerProcess,
    timeoutText: string,
    read: () => Value | undefined | Promise<Value | undefined>,
  ): Promise<Value> {
    const deadline = performance.now() + this.#startTimeoutMs;
    while (child.isRunning && performance.now() < deadline) {
      const value = await read();
      if (value !== undefined) return value;
      await sleep(pollMs);
    }
    const failure = child.isRunning ? timeoutText : 'exited during start-up';
    await this.#endServer();
    await child.closed;
    throw new Error(`SDK iframe server ${failure}\n${child.describeRecentOutput()}`);
  }

  async #endServer(): Promise<void> {
    const child = this.#child;
    const pid = child ? child.isRunning && child.pid : this.#current?.pid;
    this.#child = undefined;
    this.#current = undefined;
    if (!pid) return;
    await endServer(pid).catch((error) => this.#log(`[stop] failed: ${messageOf(error)}`));
  }

  #forget(pid: number): void {
    if (this.#current?.pid === pid) this.#current = undefined;
    if (this.#child?.pid === pid) this.#child = undefined;
    removePortFileOf(this.#portFile, pid);
  }
}

function prepareStorage({ appDataRoot, stagingRoot }: SdkIframeServerIdentity): void {
  try {
    for (const folder of [appDataRoot, stagingRoot]) mkdirSync(folder, { recursive: true });
  } catch (error) {
    throw new Error(`failed to prepare SDK iframe storage roots: ${messageOf(error)}`);
  }
}
