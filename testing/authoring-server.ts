// Runs the real authoring server for a test, and ends it when the test has finished.
//
//   const server = await startAuthoringServer();            // on folders of its own
//   const server = await startAuthoringServer({ home });    // beside a desktop, or after a restart
//   const events = await collectRunEvents(await server.post('/api/…', { … }));
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { onTestFinished, vi } from 'vitest';
import { readPortFile } from '../contracts/authoring/port-file.ts';
import { type RunEvent, readRunEvents } from '../contracts/authoring/run-events.ts';
import { bearerHeader } from '../contracts/authoring/server-routes.ts';
import { readServerConfig, type ServerConfig } from '../sdk-iframe/server/config.ts';
import { WAIT_TIMEOUT_MS } from './timeouts.ts';

export interface AuthoringServerOptions {
  /** The `home` of a desktop, whose CLI bridge the server then uses, or of an earlier server. */
  home?: string;
  env?: Record<string, string>;
  /** Another entry script, for a server with additional routes. */
  entry?: string;
}

export interface AuthoringServer {
  url: string;
  token: string;
  home: string;
  /** The folders that the server uses. */
  config: ServerConfig;
  program: ChildProcess;
  /** What the server has printed so far. */
  output(): string;
  get(path: string): Promise<Response>;
  post(path: string, body?: unknown, signal?: AbortSignal): Promise<Response>;
  /** Resolves to the exit code. `SIGKILL` simulates a crash. */
  stop(signal?: NodeJS.Signals): Promise<number | null>;
}

const defaultEntry = fileURLToPath(new URL('../sdk-iframe/server.mjs', import.meta.url));

/** The server's environment for a home folder that is laid out like that of `openDesktop`. */
export function authoringServerEnv(home = mkdtempSync(join(tmpdir(), 'authoring-'))) {
  const userData = join(home, 'user-data');
  return {
    HOME: home,
    USERPROFILE: home,
    PORT: '0',
    STRICT_APP_ID: '1',
    KIVO_AGENT: 'own',
    KIVOSTRELL_USER_DATA_DIR: userData,
    KIVOSTRELL_LEDGER_DIR: userData,
    KIVOSTRELL_APP_DATA_ROOT: join(userData, 'apps'),
    KIVOSTRELL_STAGING_ROOT: join(userData, 'staging'),
    KIVOSTRELL_DISCOVERY_PATH: join(userData, 'cli-bridge.json'),
    KIVOSTRELL_LEDGER_ROOT: join(home, '.kivostrell', 'sdk-iframe', 'ledgers'),
    KIVOSTRELL_AUTHORING_PLAN_ROOT: join(home, '.kivostrell', 'sdk-iframe', 'authoring-plans'),
    KIVOSTRELL_SDK_PORT_FILE: join(home, 'test-server-port.json'),
  };
}

/** Call it inside a test, not in `beforeAll`. */
export async function startAuthoringServer(
  options: AuthoringServerOptions = {},
): Promise<AuthoringServer> {
  const env = { ...process.env, ...authoringServerEnv(options.home), ...options.env };
  const program = spawn(process.execPath, [options.entry ?? defaultEntry], {
    env,
    // The IPC channel closes when the test is aborted, and the server then shuts down.
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  });
  let output = '';
  for (const stream of [program.stdout, program.stderr]) {
    stream?.setEncoding('utf8').on('data', (text) => {
      output += text;
    });
  }
  const exited = once(program, 'exit');
  const stop = async (signal: NodeJS.Signals = 'SIGTERM') => {
    program.kill(signal);
    await exited;
    return program.exitCode;
  };
  onTestFinished(async () => void (await stop()));

  const { port, token } = await vi.waitUntil(() => {
    if (program.exitCode !== null) throw new Error(`The server did not start:\n${output}`);
    const published = readPortFile(env.KIVOSTRELL_SDK_PORT_FILE);
    return published?.pid === program.pid && published;
  }, WAIT_TIMEOUT_MS);
  const url = `http://127.0.0.1:${port}`;
  return {
    url,
    token,
    home: env.HOME,
    config: readServerConfig(env),
    program,
    stop,
    output: () => output,
    get: (path) => fetch(url + path, { headers: bearerHeader(token) }),
    post: (path, body = {}, signal) =>
      fetch(url + path, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', ...bearerHeader(token) },
        body: JSON.stringify(body),
        signal,
      }),
  };
}

/** Reads to the end of the response, or drops the connection after the first event that matches. */
export async function collectRunEvents(
  response: Response,
  isLast?: (event: RunEvent) => boolean,
): Promise<RunEvent[]> {
  if (!response.ok) throw new Error(`HTTP ${response.status}: ${await response.text()}`);
  const events: RunEvent[] = [];
  for await (const event of readRunEvents(response)) {
    events.push(event);
    if (isLast?.(event)) break;
  }
  return events;
}
