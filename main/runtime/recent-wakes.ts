// A page doesn't report when its background work is done, so each wake gets a fixed time.

const workTimeMs = 30_000;
const wokenAt = new Map<string, number>();

export function noteWake(appId: string): void {
  wokenAt.set(appId, performance.now());
}

export const isWorkingOnWake = (appId: string): boolean =>
  performance.now() - (wokenAt.get(appId) ?? -Infinity) < workTimeMs;
