// Which apps have processes. Light enough to load at start-up.
import type { AppProcesses } from './app-processes.ts';

export const processesByApp = new Map<string, AppProcesses>();
const endings = new Map<string, Promise<unknown>>();

/** Resolves when none of the processes that the app has started so far is left. */
export async function endAppProcesses(appId: string): Promise<void> {
  const ending = Promise.all([endings.get(appId), processesByApp.get(appId)?.end()]);
  processesByApp.delete(appId);
  endings.set(appId, ending);
  await ending;
  if (endings.get(appId) === ending) endings.delete(appId);
}

/** A reopened app waits for this, since its old processes may still hold a port or a file. */
export const whenEarlierProcessesEnded = (appId: string) => endings.get(appId);
