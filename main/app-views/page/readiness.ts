// When a page that has just loaded can be expected to listen for calls and wakes.
import type { ViewCompanion } from '../companion.ts';
import type { AppViewEntry } from '../view-entry.ts';

/** Pages may register their handlers shortly after the load event. */
export const readyAfterLoadMs = 250;
const loadedAt = new WeakMap<AppViewEntry, number>();

export const noteLoads = (entry: AppViewEntry): ViewCompanion => ({
  onLoadEnded: () => loadedAt.set(entry, Date.now()),
});

export const hasLoadedSince = (entry: AppViewEntry, time: number): boolean =>
  (loadedAt.get(entry) ?? 0) >= time;

/** Not positive if the page is ready. */
export const msUntilReady = (entry: AppViewEntry): number =>
  (loadedAt.get(entry) ?? 0) + readyAfterLoadMs - Date.now();
