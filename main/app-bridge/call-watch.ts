// Lets a test see the calls that an app's pages make: what is under way, and what failed.

export interface WatchedCall {
  action: string;
  payload: unknown;
  isDone: boolean;
  /** Set when the call has failed. */
  error?: string;
}

const watches = new Map<string, Set<WatchedCall[]>>();

/** The list grows until `stop` is called. */
export function watchCalls(appId: string): { calls: readonly WatchedCall[]; stop(): void } {
  const calls: WatchedCall[] = [];
  const ofApp = watches.get(appId) ?? new Set();
  watches.set(appId, ofApp.add(calls));
  const stop = () => {
    ofApp.delete(calls);
    if (ofApp.size === 0) watches.delete(appId);
  };
  return { calls, stop };
}

/** Returns the function to call with the outcome. */
export function noteCall(
  appId: string,
  action: string,
  payload: unknown,
): (error?: string) => void {
  const ofApp = watches.get(appId);
  if (!ofApp) return () => {};
  const call: WatchedCall = { action, payload, isDone: false };
  for (const calls of ofApp) calls.push(call);
  return (error) => {
    call.isDone = true;
    if (error !== undefined) call.error = error;
  };
}
