// The run in flight outlives a reload of the page: the engine works on, so the page must know again
// what it is waiting for.
import type { PendingRun } from './run-types.ts';

const STORAGE_KEY = 'kivoagent-run-in-flight';

export function rememberRun({ message: _message, runContext: _context, ...run }: PendingRun): void {
  try {
    sessionStorage.setItem(STORAGE_KEY, JSON.stringify(run));
  } catch {
    // The answer still arrives after a reload; only the stop button is missing.
  }
}

export function forgetRun(): void {
  try {
    sessionStorage.removeItem(STORAGE_KEY);
  } catch {}
}

export function recallRun(): PendingRun | undefined {
  try {
    const stored = JSON.parse(sessionStorage.getItem(STORAGE_KEY) ?? 'null');
    return stored?.runId ? { ...stored, message: '' } : undefined;
  } catch {
    return undefined;
  }
}
