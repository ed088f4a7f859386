// What a typed key leads to waits until the typing pauses; there is one such wait at a time.
const pauseMs = 600;
let pending: ReturnType<typeof setTimeout> | undefined;

export function afterTypingPause(work: () => Promise<unknown>): void {
  clearTimeout(pending);
  pending = setTimeout(() => void work(), pauseMs);
}

export const cancelTypingPause = (): void => clearTimeout(pending);
