// A run that may change an app's files: one at a time for each app, and undone when it fails.
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { getAppsRoot, sanitizeAppId } from '../app-branch/app-paths.ts';
import {
  scanAndRollbackOrphans,
  snapshotBegin,
  snapshotCommit,
  snapshotRollback,
} from './kivo-snapshot.ts';

export interface WritingRun {
  /** Keeps or undoes the run's work and lets the app's next run begin. Later calls do nothing. */
  settle(hasFailed: boolean): Promise<void>;
}

/** For each app the end of the last run that asked for a turn. */
const turns = new Map<string, Promise<void>>();

/** Resolves when the run may write. A run aborted before its turn gets no right to write. */
export async function beginWritingRun(
  appId: string,
  runId: string,
  signal: AbortSignal,
): Promise<WritingRun> {
  if (appId === MAIN_CHAT_APP_ID) return { settle: async () => {} };
  const endTurn = await takeTurn(sanitizeAppId(appId).toLowerCase(), signal);
  if (signal.aborted) {
    endTurn();
    return { settle: async () => {} };
  }
  await undoRunsOfLastProcess();
  await snapshotBegin(appId, runId);
  let isSettled = false;
  return {
    async settle(hasFailed) {
      if (isSettled) return;
      isSettled = true;
      if (hasFailed) await snapshotRollback(appId, runId);
      else await snapshotCommit(appId, runId);
      endTurn();
    },
  };
}

let recovery: Promise<void> | undefined;

/** Once per process: what a crash left of a run is undone before anything new is written. */
export function undoRunsOfLastProcess(): Promise<void> {
  recovery ??= scanAndRollbackOrphans(getAppsRoot());
  return recovery;
}

async function takeTurn(key: string, signal: AbortSignal): Promise<() => void> {
  const before = turns.get(key) ?? Promise.resolve();
  const { promise: over, resolve: endTurn } = Promise.withResolvers<void>();
  const last = before.then(() => over);
  turns.set(key, last);
  last.then(() => turns.get(key) === last && turns.delete(key));
  const stopped = new Promise((resolve) => signal.addEventListener('abort', resolve));
  if (!signal.aborted) await Promise.race([before, stopped]);
  return endTurn;
}
