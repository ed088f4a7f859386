// Starts child processes and terminates them together with their descendants.
import {
  type ChildProcess,
  type ChildProcessWithoutNullStreams,
  spawn,
  spawnSync,
} from 'node:child_process';
import { once } from 'node:events';
import { spawnCommandFor } from './windows-programs.ts';

export interface ChildOptions {
  cwd?: string | undefined;
  env: NodeJS.ProcessEnv;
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
  const command = spawnCommandFor(program, args, options.env);
  const child = spawn(command.program, command.args, {
    ...options,
    shell: command.shell,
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

/**
 * Ends the tree also if this process is killed, as when memory runs out. A server would otherwise
 * keep its port, and the next one could not start. Windows has no groups to signal.
 */
export function guardTree(child: ChildProcess): void {
  const { pid } = child;
  if (pid === undefined || process.platform === 'win32') return;
  // The guard's input closes when this process ends, however that happens. The tree may be stopped.
  const signal = (name: string) => `kill -s ${name} -- "-$0"`;
  const script = `read -r _; ${signal('TERM')} && ${signal('CONT')} && sleep 3 && ${signal('KILL')}`;
  const guard = spawn('/bin/sh', ['-c', script, String(pid)], {
    detached: true,
    env: { PATH: '/usr/bin:/bin' },
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  guard.on('error', (error) => console.warn(`[process-tree] no guard for ${pid}:`, error.message));
  guard.unref();
  void whenTreeEnded(child).then(() => guard.kill('SIGKILL'));
}

export interface StopOptions {
  signal?: NodeJS.Signals | undefined;
  graceMs?: number | undefined;
}

/**
 * Signals the tree, and kills whatever is left of it after a grace period, also if the child itself
 * has obeyed. Windows has no signals: there the tree is killed at once.
 */
export async function stopTree(
  child: ChildProcess,
  { signal = 'SIGTERM', graceMs = killGraceMs }: StopOptions = {},
): Promise<void> {
  const { pid } = child;
  if (pid === undefined) return;
  if (signalGroup(pid, signal)) {
    // A stopped process doesn't act on the signal until it is continued.
    signalGroup(pid, 'SIGCONT');
    const deadline = performance.now() + graceMs;
    while (isGroupAlive(pid) && performance.now() < deadline) await pause(20);
    signalGroup(pid, 'SIGKILL');
  }
  await endTreeNow(child);
}

/** `stopTree` for callers that don't wait. */
export const endTree = (child: ChildProcess): void => void stopTree(child);

/** Resolves when the child has exited and nothing is left of its process group. */
export async function whenTreeEnded(child: ChildProcess): Promise<void> {
  const { pid } = child;
  if (pid === undefined) return;
  if (!hasExited(child)) await new Promise((resolve) => child.once('exit', resolve));
  while (isGroupAlive(pid)) await pause(500);
}

export const hasExited = ({ exitCode, signalCode }: ChildProcess) =>
  exitCode !== null || signalCode !== null;

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms).unref());

/**
 * Kills the tree. Resolves when the child has exited, or after a timeout if it cannot be killed.
 */
export async function endTreeNow(child: ChildProcess): Promise<void> {
  if (hasExited(child)) return;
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

const isGroupAlive = (group: number) => signalGroup(group, 0);

/** Returns false if there is no such group. */
function signalGroup(group: number, signal: NodeJS.Signals | 0): boolean {
  if (process.platform === 'win32') return false;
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
  // 128: the process has already ended.
  if (!error && (status === 0 || status === 128)) return;
  const reason = error?.message ?? `exit code ${status}`;
  console.warn(`[kivoagent] taskkill failed, falling back to proc.kill(): ${reason}`);
  child.kill(signal);
}

export function isProcessAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
