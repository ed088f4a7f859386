// Tracks long-running work on an app's files: agent runs and the app's own servers. It is stopped
// before the app's copies are moved or removed, or it would continue in the wrong copy.
import type { AppWorkEnd } from '@kivostrell/kivoagent/events';
import { sanitizeAppId } from './app-paths.ts';
import { runGracefulFlush } from './graceful-flush.ts';

type Stop = (cause: AppWorkEnd) => unknown;
type Worker = 'agent' | 'program';

const works = new Map<string, Map<Stop, Worker>>();
const limits = { minWaitMs: 0, maxWaitMs: 5_000, pollIntervalMs: 20 };

/** Registers work; `stop` asks it to end, and is told why. Returns a function to call once it has ended. */
export function beginAppWork(appId: string, stop: Stop, worker: Worker = 'program'): () => void {
  const key = keyOf(appId);
  const known = works.get(key) ?? new Map();
  works.set(key, known.set(stop, worker));
  return () => {
    known.delete(stop);
    if (known.size === 0 && works.get(key) === known) works.delete(key);
  };
}

/** Whether stopping the app's work would lose what an agent is doing for the user. */
export const hasAgentWork = (appId: string): boolean =>
  works
    .get(keyOf(appId))
    ?.values()
    .some((worker) => worker === 'agent') ?? false;

/**
 * Never throws, and stops waiting after a timeout. Don't call it while holding the container lock:
 * the work may need the lock to finish.
 */
export async function stopAppWork(appId: string, cause: AppWorkEnd): Promise<void> {
  const key = keyOf(appId);
  if (!works.has(key)) return;
  const { idleReached } = await runGracefulFlush(
    appId,
    {
      abortWorker: async () => {
        await Promise.all([...(works.get(key)?.keys() ?? [])].map((stop) => stop(cause)));
      },
      isWorkerIdle: async () => !works.has(key),
    },
    limits,
  );
  if (!idleReached) console.warn(`[app-branch] something still works on ${appId}`);
}

/** "Foo" and "foo" are the same folder on case-insensitive file systems. */
const keyOf = (appId: string) => sanitizeAppId(appId).toLowerCase();
