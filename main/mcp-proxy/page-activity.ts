// What tool calls need to know of each app's view: whether one of them runs there.
import type { ViewCompanion } from '../app-views/companion.ts';
import type { AppViewEntry } from '../app-views/view-entry.ts';

interface PageActivity {
  runningCalls: number;
}

const activities = new WeakMap<AppViewEntry, PageActivity>();

export const activityOf = (entry: AppViewEntry): PageActivity =>
  activities.get(entry) ?? { runningCalls: 0 };

export function trackPageActivity(entry: AppViewEntry): ViewCompanion {
  const activity = { runningCalls: 0 };
  activities.set(entry, activity);
  return { isBusy: () => activity.runningCalls > 0 };
}
