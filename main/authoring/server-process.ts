import { type ChildProcess, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { isProcessAlive, killProcessTree } from '@kivostrell/node-kit/process-tree';

const recentLineCount = 20;
/** The server's own shutdown takes 1.5 s at most. */
const killGraceMs = 3000;

interface SpawnOptions {
  bin: string;
  entry: string;
  cwd: string;
  env: NodeJS.ProcessEnv;
  log(line: string): void;
}

/** A spawned authoring server, with its output. */
export class ServerProcess {
  readonly pid: number;
  /** Resolves once the process has exited and its output has been read. */
  readonly closed: Promise<unknown>;
  readonly #child: ChildProcess;
  readonly #recent = { stdout: [] as string[], stderr: [] as string[] };

  constructor({ bin, entry, cwd, env, log }: SpawnOptions) {
    const child = spawn(bin, [entry], {
      cwd,
      env,
      stdio: ['ignore', 'pipe', 'pipe'],
      // Windows would otherwise end the server together with a desktop that crashes.
      detached: process.platform === 'win32',
      windowsHide: true,
    });
    child.on('error', (error) => log(`[exit] error=${error.message}`));
    if (child.pid === undefined) throw new Error('SDK iframe server failed to spawn (no pid)');
    this.pid = child.pid;
    this.#child = child;
    this.closed = new Promise((resolve) => child.once('close', resolve));
    child.once('exit', (code, signal) => {
      console.log(`[sdk-iframe] server exited code=${code} signal=${signal}`);
      log(`[exit] code=${code} signal=${signal}`);
    });
    for (const name of ['stdout', 'stderr'] as const) {
      createInterface({ input: child[name] }).on('line', (line) => {
        if (line === '') return;
        this.#recent[name] = [...this.#recent[name], line].slice(-recentLineCount);
        console[name === 'stdout' ? 'log' : 'warn'](`[sdk-iframe] ${line}`);
        log(`[${name}] ${line}`);
      });
    }
  }

  get isRunning(): boolean {
    return this.#child.exitCode === null && this.#child.signalCode === null;
  }

  describeRecentOutput(): string {
    const { stdout, stderr } = this.#recent;
    return ['recent stdout:', ...stdout, 'recent stderr:', ...stderr].join('\n');
  }
}

/** Signals before its first `await`, because a quitting desktop doesn't wait for it. */
export async function endServer(pid: number): Promise<void> {
  const kill = (signal?: NodeJS.Signals | number) =>
    isProcessAlive(pid) && process.kill(pid, signal);
  // Windows has no orderly signal, so the server cannot end its children itself.
  if (process.platform === 'win32') return killProcessTree({ pid, kill }, true);
  kill('SIGTERM');
  const deadline = performance.now() + killGraceMs;
  while (isProcessAlive(pid) && performance.now() < deadline) await sleep(20);
  kill('SIGKILL');
}
