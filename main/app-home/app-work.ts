// Who works on an app's files for longer than one change: the agent's runs, the app's own servers.
// They are stopped before the app's copies are moved or removed, or they would go on in the wrong copy.
import { sanitizeAppId } from './app-paths.ts';
import { runGracefulFlush } from './graceful-flush.ts';

type Stop = () => unknown;

const works = new Map<string, Set<Stop>>();
const limits = { minWaitMs: 0, maxWaitMs: 5_000, pollIntervalMs: 20 };

/** `stop` asks the work to end. Answers what tells that it has ended. */
export function beginAppWork(appId: string, stop: Stop): () => void {
  const key = keyOf(appId);
  const known = works.get(key) ?? new Set();
  works.set(key, known.add(stop));
  return () => {
    known.delete(stop);
    if (known.size === 0 && works.get(key) === known) works.delete(key);
  };
}

/**
 * Never fails, and gives up waiting after a while. Not for callers that hold the container's lock:
 * the work may need it to end.
 */
export async function stopAppWork(appId: string): Promise<void> {
  const key = keyOf(appId);
  if (!works.has(key)) return;
  const { idleReached } = await runGracefulFlush(
    appId,
    {
      abortWorker: async () => {
        await Promise.all([...(works.get(key) ?? [])].map((stop) => stop()));
      },
      isWorkerIdle: async () => !works.has(key),
    },
    limits,
  );
  if (!idleReached) console.warn(`[app-branch] something still works on ${appId}`);
}

/** Some file systems hold "Foo" and "foo" for one folder. */
const keyOf = (appId: string) => sanitizeAppId(appId).toLowerCase();
