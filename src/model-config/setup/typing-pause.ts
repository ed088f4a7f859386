// Debounces the requests that typing an API key triggers. Only one is pending at a time.
const pauseMs = 600;
let pending: ReturnType<typeof setTimeout> | undefined;

export function afterTypingPause(work: () => Promise<unknown>): void {
  clearTimeout(pending);
  pending = setTimeout(() => void work(), pauseMs);
}

export const cancelTypingPause = (): void => clearTimeout(pending);
