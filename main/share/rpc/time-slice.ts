// All visitors together get only a slice of each turn of the event loop, so that a crowd, or one
// visitor with many calls, cannot freeze the desktop.

const SLICE_MS = 4;

let sliceEnd: number | undefined;
const waiting = new Set<() => void>();

export function hasTimeLeft(): boolean {
  if (sliceEnd === undefined) {
    sliceEnd = performance.now() + SLICE_MS;
    setImmediate(startNextSlice);
  }
  return performance.now() < sliceEnd;
}

/** Call after `hasTimeLeft` has said no. Work resumes in the order in which it began to wait. */
export function waitForSlice(resume: () => void): void {
  waiting.add(resume);
}

function startNextSlice(): void {
  sliceEnd = undefined;
  for (const resume of waiting) {
    if (!hasTimeLeft()) return;
    waiting.delete(resume);
    resume();
  }
}
