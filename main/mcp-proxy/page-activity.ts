// What tool calls need to know of each app's view: when its page loaded, and whether a call runs.
import type { ViewCompanion } from '../app-views/companion.ts';
import type { AppViewEntry } from '../app-views/view-entry.ts';

interface PageActivity {
  loadedAt: number;
  runningCalls: number;
}

const activities = new WeakMap<AppViewEntry, PageActivity>();

export const activityOf = (entry: AppViewEntry): PageActivity =>
  activities.get(entry) ?? { loadedAt: 0, runningCalls: 0 };

export function trackPageActivity(entry: AppViewEntry): ViewCompanion {
  const activity = { loadedAt: 0, runningCalls: 0 };
  activities.set(entry, activity);
  return {
    onLoadEnded: () => (activity.loadedAt = Date.now()),
    isBusy: () => activity.runningCalls > 0,
  };
}
