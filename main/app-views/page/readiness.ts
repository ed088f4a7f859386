// When a page that has just loaded can be expected to listen for calls and wakes.
import type { ViewCompanion } from '../companion.ts';
import type { AppViewEntry } from '../view-entry.ts';

/** Pages may register their handlers shortly after the load event. */
export const readyAfterLoadMs = 250;
const loads = new WeakMap<AppViewEntry, { time: number; readyAt: number }>();

export const noteLoads = (entry: AppViewEntry): ViewCompanion => ({
  // The wait must not depend on the system's clock, which may be set back by hours.
  onLoadEnded: () =>
    loads.set(entry, { time: Date.now(), readyAt: performance.now() + readyAfterLoadMs }),
});

export const hasLoadedSince = (entry: AppViewEntry, time: number): boolean =>
  (loads.get(entry)?.time ?? 0) >= time;

/** Not positive if the page is ready. */
export const msUntilReady = (entry: AppViewEntry): number =>
  (loads.get(entry)?.readyAt ?? 0) - performance.now();
