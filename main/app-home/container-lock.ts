// One operation at a time on an app's container: merge, discard, recovery, install, delete and the
// agent's writes all pass through here.
import { AsyncLocalStorage } from 'node:async_hooks';
import { getAppContainerDir } from './app-paths.ts';

/**
 * One acquisition of a container's lock. Async work that outlives it no longer counts as the
 * holder.
 */
interface Hold {
  key: string;
  isOver: boolean;
  outer: Hold | undefined;
}

const tails = new Map<string, Promise<void>>();
const currentHold = new AsyncLocalStorage<Hold>();

/**
 * Runs `work` once all earlier work for the same app has settled. Reentrant: work that already
 * holds the lock proceeds immediately.
 */
export function withContainerLock<T>(appId: string, work: () => Promise<T> | T): Promise<T> {
  return withFolderLock(getAppContainerDir(appId), work);
}

/** The same lock, for callers that know the container by its folder. */
export async function withFolderLock<T>(
  containerDir: string,
  work: () => Promise<T> | T,
): Promise<T> {
  // "Foo" and "foo" are the same folder on case-insensitive file systems.
  const key = containerDir.toLowerCase();
  if (isHeldByCaller(key)) return work();

  const hold: Hold = { key, isOver: false, outer: liveHold() };
  const before = tails.get(key);
  const { promise: over, resolve: release } = Promise.withResolvers<void>();
  tails.set(key, over);
  try {
    await before;
    return await currentHold.run(hold, work);
  } finally {
    hold.isOver = true;
    if (tails.get(key) === over) tails.delete(key);
    release();
  }
}

function isHeldByCaller(key: string): boolean {
  for (let hold = liveHold(); hold; hold = hold.outer) {
    if (hold.key === key && !hold.isOver) return true;
  }
  return false;
}

/** Skips released holds, so that chains of timers don't accumulate them. */
function liveHold(): Hold | undefined {
  let hold = currentHold.getStore();
  while (hold?.isOver) hold = hold.outer;
  return hold;
}
