// Programs that the agent starts, with everything that they start themselves.
import {
  type ChildProcess,
  type ChildProcessWithoutNullStreams,
  spawn,
  spawnSync,
} from 'node:child_process';
import { once } from 'node:events';

export interface ChildOptions {
  cwd?: string | undefined;
  env: NodeJS.ProcessEnv;
}

const running = new Set<ChildProcessWithoutNullStreams>();
/** Programs whose shell has ended before them, as after `server > log &`. */
const leftBehind = new Set<number>();
const killGraceMs = 3000;

export function startTree(
  program: string,
  args: readonly string[],
  options: ChildOptions,
): ChildProcessWithoutNullStreams {
  const child = spawn(program, args, {
    ...options,
    // A group of its own, so that one signal reaches all of it.
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
  running.add(child);
  child.on('close', () => {
    running.delete(child);
    forgetEndedGroups();
    if (child.pid && isGroupAlive(child.pid)) leftBehind.add(child.pid);
  });
  child.on('error', () => running.delete(child));
  // A program may end before it has read what it was given.
  child.stdin.on('error', () => {});
  return child;
}

/** Asks the tree to end; what ignores that is ended by force after a grace. */
export function endTree(child: ChildProcessWithoutNullStreams): void {
  killProcessTree(child, false);
  const timer = setTimeout(() => running.has(child) && killProcessTree(child, true), killGraceMs);
  timer.unref();
}

/** Resolves when the program has ended, or soon if not even force can end it. */
export async function endTreeNow(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  const ended = once(child, 'exit', { signal: AbortSignal.timeout(killGraceMs) });
  killProcessTree(child, true);
  await ended.catch(() => {});
}

/** Nothing that the agent has started outlives the program. */
export function endAllTrees(): void {
  for (const child of running) killProcessTree(child, true);
  forgetEndedGroups();
  for (const group of leftBehind) signalGroup(group, 'SIGKILL');
}

/** The system gives their numbers away again. */
function forgetEndedGroups(): void {
  for (const group of leftBehind) if (!isGroupAlive(group)) leftBehind.delete(group);
}

const isGroupAlive = (group: number) => process.platform !== 'win32' && signalGroup(group, 0);

/** False when all of it has ended. */
function signalGroup(group: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-group, signal);
  } catch {
    return false;
  }
}

export function killProcessTree(child: ChildProcess, force: boolean): void {
  const { pid } = child;
  if (pid === undefined) return;
  const signal = force ? 'SIGKILL' : 'SIGTERM';
  if (process.platform !== 'win32') {
    signalGroup(pid, signal);
    return;
  }
  const args = ['/PID', String(pid), '/T', ...(force ? ['/F'] : [])];
  const { error, status } = spawnSync('taskkill', args, {
    stdio: 'ignore',
    timeout: 2000,
    windowsHide: true,
  });
  if (error) {
    console.warn(`[kivoagent] taskkill failed, falling back to proc.kill(): ${error.message}`);
    child.kill(signal);
  } else if (status !== 0 && status !== 128) {
    console.warn(`[kivoagent] taskkill ${args.join(' ')} exited ${status}`);
  }
}
