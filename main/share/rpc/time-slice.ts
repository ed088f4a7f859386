// All visitors together get only a slice of each turn of the event loop, so that a crowd, or one
// visitor with many or long calls, cannot freeze the desktop.

const SLICE_MS = 4;
/** A call can't be interrupted. The time that it took too long is left to the desktop so many times. */
const REST_FACTOR = 9;

interface Waiting {
  resume(): void;
  usedMs: number;
}

let sliceEnd: number | undefined;
let overrunMs = 0;
const waiting = new Set<Waiting>();

export function hasTimeLeft(): boolean {
  if (sliceEnd === undefined) {
    sliceEnd = performance.now() + SLICE_MS;
    setImmediate(endSlice);
  }
  return performance.now() < sliceEnd;
}

/** Runs one call and returns the time that it took. */
export function spendTime(call: () => void): number {
  const startedAt = performance.now();
  const before = process.threadCpuUsage();
  call();
  const { user, system } = process.threadCpuUsage(before);
  // On a busy computer, most of the time that passes is spent on other programs.
  const tookMs = Math.min(performance.now() - startedAt, (user + system) / 1000);
  overrunMs += Math.max(0, tookMs - SLICE_MS);
  return tookMs;
}

/**
 * Call after `hasTimeLeft` has said no. Whoever has used the least time resumes first, and among
 * equals whoever has waited longest.
 */
export function waitForSlice(resume: () => void, usedMs: number): void {
  waiting.add({ resume, usedMs });
}

function endSlice(): void {
  const restMs = overrunMs * REST_FACTOR;
  overrunMs = 0;
  if (restMs > 0) setTimeout(startNextSlice, restMs);
  else startNextSlice();
}

function startNextSlice(): void {
  sliceEnd = undefined;
  for (const one of [...waiting].sort((a, b) => a.usedMs - b.usedMs)) {
    if (!hasTimeLeft()) return;
    waiting.delete(one);
    one.resume();
  }
}
