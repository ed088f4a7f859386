// When a page that has just loaded can be expected to listen for calls and wakes.
import type { ViewCompanion } from '../companion.ts';
import type { AppViewEntry } from '../view-entry.ts';

/** Pages may register their handlers shortly after the load event. */
export const readyAfterLoadMs = 250;
const readyTimes = new WeakMap<AppViewEntry, number>();

export const noteLoads = (entry: AppViewEntry): ViewCompanion => ({
  // The wait must not depend on the system's clock, which may be set back by hours.
  onLoadEnded: () => readyTimes.set(entry, performance.now() + readyAfterLoadMs),
});

/** Not positive if the page is ready. */
export const msUntilReady = (entry: AppViewEntry): number =>
  (readyTimes.get(entry) ?? 0) - performance.now();
