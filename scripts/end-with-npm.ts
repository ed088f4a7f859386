// npm forwards signals only to the shell that it spawned, and SIGHUP not at all. So we poll our
// ancestors and shut down cleanly when npm or that shell is gone.
import { readFileSync } from 'node:fs';

const POLL_MS = 250;

export function endWithNpm(): void {
  if (!process.env.npm_lifecycle_event || process.platform === 'win32') return;
  const ancestors = ancestorsUpToNpm();
  const timer = setInterval(() => {
    if (ancestorsUpToNpm() === ancestors) return;
    clearInterval(timer);
    process.kill(process.pid, 'SIGTERM');
  }, POLL_MS);
  timer.unref();
}

/** On macOS this is npm alone, because its shell execs the program. */
function ancestorsUpToNpm(): string {
  const ancestors = [process.ppid];
  for (let pid = process.ppid; isBelowNpm(pid); ancestors.push(pid)) pid = parentOf(pid);
  return ancestors.join();
}

/** npm sets this variable only in the environment of its descendants. */
function isBelowNpm(pid: number): boolean {
  return readProcFile(pid, 'environ').includes('\0npm_lifecycle_event=');
}

function parentOf(pid: number): number {
  return Number(/^PPid:\s+(\d+)/m.exec(readProcFile(pid, 'status'))?.[1] ?? 0);
}

function readProcFile(pid: number, name: string): string {
  try {
    return readFileSync(`/proc/${pid}/${name}`, 'latin1');
  } catch {
    // No /proc on this system, or the process has just ended.
    return '';
  }
}
