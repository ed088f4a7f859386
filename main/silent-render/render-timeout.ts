const DEFAULT_TIMEOUT_MS = 3_000;
const MAX_TIMEOUT_MS = 4_500;

/** The time limit of a render that the shell or a command-line client requests. */
export function renderTimeout(requestedMs?: number | null): number {
  return Math.min(requestedMs ?? DEFAULT_TIMEOUT_MS, MAX_TIMEOUT_MS);
}
