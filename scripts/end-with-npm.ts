// npm hands a signal at best to the shell between itself and us, and a hangup to nobody. So we look
// whether both are still there, and end in order when one of them is gone.
import { readFileSync } from 'node:fs';

const LOOK_MS = 250;

export function endWithNpm(): void {
  if (!process.env.npm_lifecycle_event || process.platform === 'win32') return;
  const line = lineToNpm();
  const timer = setInterval(() => {
    if (lineToNpm() === line) return;
    clearInterval(timer);
    process.kill(process.pid, 'SIGTERM');
  }, LOOK_MS);
  timer.unref();
}

/** Our parents up to npm. On macOS that is one: its shell gives its place to the program. */
function lineToNpm(): string {
  const line = [process.ppid];
  for (let pid = process.ppid; isBelowNpm(pid); line.push(pid)) pid = parentOf(pid);
  return line.join();
}

/** npm tells only its own children which script they belong to. */
function isBelowNpm(pid: number): boolean {
  return readFact(pid, 'environ').includes('\0npm_lifecycle_event=');
}

function parentOf(pid: number): number {
  return Number(/^PPid:\s+(\d+)/m.exec(readFact(pid, 'status'))?.[1] ?? 0);
}

function readFact(pid: number, name: string): string {
  try {
    return readFileSync(`/proc/${pid}/${name}`, 'latin1');
  } catch {
    // Another system, or the process has just ended.
    return '';
  }
}
