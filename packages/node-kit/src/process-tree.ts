// Starts child processes and terminates them together with their descendants.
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
  shell?: boolean;
}

const running = new Set<ChildProcessWithoutNullStreams>();
/** Process groups that outlived their leader, as after `server > log &`. */
const orphanedGroups = new Set<number>();
const killGraceMs = 3000;

export function startTree(
  program: string,
  args: readonly string[],
  options: ChildOptions,
): ChildProcessWithoutNullStreams {
  const child = spawn(program, args, {
    ...options,
    // Its own process group, so that one signal reaches all descendants.
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
  running.add(child);
  child.on('close', () => {
    running.delete(child);
    pruneExitedGroups();
    if (child.pid && isGroupAlive(child.pid)) orphanedGroups.add(child.pid);
  });
  child.on('error', () => running.delete(child));
  // Ignore EPIPE: a program may exit before reading its input.
  child.stdin.on('error', () => {});
  return child;
}

/** Sends SIGTERM to the tree, then SIGKILL after a grace period. */
export function endTree(child: ChildProcessWithoutNullStreams): void {
  killProcessTree(child, false);
  const timer = setTimeout(() => running.has(child) && killProcessTree(child, true), killGraceMs);
  timer.unref();
}

/**
 * Kills the tree. Resolves when the child has exited, or after a timeout if it cannot be killed.
 */
export async function endTreeNow(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  const ended = once(child, 'exit', { signal: AbortSignal.timeout(killGraceMs) });
  killProcessTree(child, true);
  await ended.catch(() => {});
}

/** Kills every tree started here; call it on shutdown. */
export function endAllTrees(): void {
  for (const child of running) killProcessTree(child, true);
  pruneExitedGroups();
  for (const group of orphanedGroups) signalGroup(group, 'SIGKILL');
}

/** Drops exited groups, since the system reuses their ids. */
function pruneExitedGroups(): void {
  for (const group of orphanedGroups) if (!isGroupAlive(group)) orphanedGroups.delete(group);
}

const isGroupAlive = (group: number) => process.platform !== 'win32' && signalGroup(group, 0);

/** Returns false if the group no longer exists. */
function signalGroup(group: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-group, signal);
  } catch {
    return false;
  }
}

export function killProcessTree(child: Pick<ChildProcess, 'pid' | 'kill'>, force: boolean): void {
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

export function isProcessAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
