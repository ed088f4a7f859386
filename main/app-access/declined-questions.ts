// Spares the user an app that asks again as soon as its question is closed.
const maxDeclines = 3;
const memoryMs = 60_000;
/** By `performance.now()`: after the clock was set back, the app would be refused that much longer. */
const declinesByApp = new Map<string, number[]>();

const recentDeclines = (appId: string) =>
  (declinesByApp.get(appId) ?? []).filter((time) => performance.now() - time < memoryMs);

/** Call when the user has closed a dialog of the app without doing what it asked for. */
export function noteDecline(appId: string): void {
  declinesByApp.set(appId, [...recentDeclines(appId), performance.now()]);
}

/**
 * False for a while after several refusals. Whatever opens a dialog for an app asks this first, except
 * for devices: their prompts stay away until the app is opened again.
 */
export const mayAskUser = (appId: string) => recentDeclines(appId).length < maxDeclines;
