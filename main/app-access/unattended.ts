// While the agent operates an app, nothing that the app opens may pop up in front of the user.
const useCounts = new Map<string, number>();
const waiting = new Map<string, () => void>();

/** Whatever would open a window or a native dialog for an app asks this first. */
export const isUnattended = (appId: string) => Boolean(useCounts.get(appId));

/** Lasts until the returned function is called. Calls nest. */
export function markUnattended(appId: string): () => void {
  const count = (step: number) => void useCounts.set(appId, (useCounts.get(appId) ?? 0) + step);
  count(1);
  return () => {
    count(-1);
    if (isUnattended(appId)) return;
    waiting.get(appId)?.();
    waiting.delete(appId);
  };
}

/** Only the last question of an app waits. */
export const askOnceAttended = (appId: string, ask: () => void) => void waiting.set(appId, ask);
