// A run that may change apps: one at a time for each app, and undone when it fails.
import type { ChildProcess } from 'node:child_process';
import type { AppWorkEnd } from '@kivostrell/kivoagent/events';
import type { KnownText } from '@kivostrell/kivoagent/run/known-text';
import { endTreeNow } from '@kivostrell/node-kit/process-tree';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { holdNetwork, releaseNetwork } from '../../app-access/allowed-capabilities.ts';
import { sanitizeAppId } from '../../app-home/app-paths.ts';
import { beginAppWork } from '../../app-home/app-work.ts';
import { recoverInterruptedRuns, setAsideWork } from './interrupted-work.ts';
import { forgetIfChanged, hasChanged, keepVersionBefore, noteResult } from './kept-versions.ts';
import { snapshotBegin, snapshotCommit, snapshotRollback } from './kivo-snapshot.ts';

type EndTurn = () => void;

/**
 * What becomes of a run's changes. After `commit-undoably`, `undoRun` can still take them back, with
 * those of `commit-repair`. `set-aside` rolls them back, but keeps them for the run's conversation.
 */
export type Settlement = 'commit' | 'commit-undoably' | 'commit-repair' | 'roll-back' | 'set-aside';

/** For each app, the completion of the last run in its queue. */
const turns = new Map<string, Promise<void>>();

/**
 * Resolves when the run may write. A main chat run has no app and acquires those that it changes. What
 * a crash interrupts is kept for the conversation, if there is one.
 */
export async function beginWritingRun(
  appId: string,
  runId: string,
  stop: AbortController,
  sessionId?: string,
): Promise<WritingRun> {
  const run = new WritingRun(runId, stop, sessionId);
  if (appId !== MAIN_CHAT_APP_ID) await run.take(appId);
  return run;
}

export class WritingRun {
  readonly #runId: string;
  readonly #stop: AbortController;
  readonly #sessionId: string | undefined;
  /** An entry resolves to undefined if the run was aborted before it acquired that app. */
  readonly #apps = new Map<string, Promise<EndTurn | undefined>>();
  readonly #programs = new Set<ChildProcess>();
  readonly #heldApps = new Set<string>();
  #isSettled = false;
  #endedBy: AppWorkEnd | undefined;

  /** What the run has read, from its beginning on. */
  known: KnownText | undefined;

  constructor(runId: string, stop: AbortController, sessionId?: string) {
    this.#runId = runId;
    this.#stop = stop;
    this.#sessionId = sessionId;
    // At once, while their tools still wait for what they have printed.
    stop.signal.addEventListener('abort', () => void this.#endPrograms(), { once: true });
  }

  /** What was done to one of its apps, if that aborted the run. */
  get endedBy(): AppWorkEnd | undefined {
    return this.#endedBy;
  }

  get signal(): AbortSignal {
    return this.#stop.signal;
  }

  /** Waits until this run has acquired the app; returns whether the run may change it. */
  async take(appId: string): Promise<boolean> {
    const id = sanitizeAppId(appId);
    let taken = this.#apps.get(id);
    if (!taken) {
      // Avoid a deadlock between two runs that each hold an app the other needs.
      if (this.#apps.size > 0 && turns.has(id.toLowerCase())) {
        throw new Error(`APP_BUSY: ${appId} is being changed by another run. Try it later.`);
      }
      taken = this.#begin(id);
      this.#apps.set(id, taken);
    }
    // The user may approve a command after its run was stopped, when its changes are undone already.
    return (await taken) !== undefined && !this.#stop.signal.aborted;
  }

  /**
   * Acquires those that no other run holds, for a program that may change any of them. Returns what it
   * has got.
   */
  async takeFree(appIds: readonly string[]): Promise<string[]> {
    const taken: string[] = [];
    for (const appId of appIds) {
      const isFree = this.#apps.has(appId) || !turns.has(sanitizeAppId(appId).toLowerCase());
      if (isFree && (await this.take(appId))) taken.push(appId);
    }
    return taken;
  }

  async #begin(appId: string): Promise<EndTurn | undefined> {
    const stop = this.#stop;
    const endTurn = await takeTurn(appId.toLowerCase(), stop.signal);
    if (stop.signal.aborted) {
      endTurn();
      return undefined;
    }
    // Register the run, so that it is aborted before the app's copies are moved or deleted.
    const abort = (cause: AppWorkEnd) => {
      this.#endedBy = cause;
      stop.abort(cause);
    };
    const endWork = beginAppWork(appId, abort, 'agent');
    await rollBackInterruptedRuns();
    await forgetIfChanged(appId);
    await snapshotBegin(appId, this.#runId, this.#sessionId);
    return () => {
      endWork();
      endTurn();
    };
  }

  /**
   * Call before an app is changed. If the agent may follow the orders of others, the app reaches no server
   * until the user has been asked.
   */
  holdNetworkOf(appId: string): void {
    if (this.known?.holdsOthers && holdNetwork(appId)) this.#heldApps.add(sanitizeAppId(appId));
  }

  /**
   * Tracks a foreground process of the run. It may write files, so it is killed before a rollback.
   */
  hold(program: ChildProcess): void {
    this.#programs.add(program);
    program.once('exit', () => this.#programs.delete(program));
  }

  async #endPrograms() {
    await Promise.all([...this.#programs].map(endTreeNow));
  }

  /**
   * Commits or rolls back the run's changes and releases its apps. Those that are `left` are rolled back
   * in any case. Returns the apps whose changes are committed. Later calls do nothing.
   */
  async settle(settlement: Settlement, left: readonly string[] = []): Promise<string[]> {
    if (this.#isSettled) return [];
    this.#isSettled = true;
    await this.#endPrograms();
    const changed: string[] = [];
    for (const [appId, taken] of this.#apps) {
      const endTurn = await taken;
      if (!endTurn) continue;
      const isCommitted = settlement.startsWith('commit') && !left.includes(appId);
      if (isCommitted && (await hasChanged(appId, this.#runId))) {
        changed.push(appId);
        // A program may have changed it, or an earlier run whose work was put back.
        attempt(() => this.holdNetworkOf(appId));
      } else if (this.#heldApps.has(appId)) attempt(() => releaseNetwork(appId));
      await this.#settleApp(appId, left.includes(appId) ? 'roll-back' : settlement);
      endTurn();
    }
    return changed;
  }

  async #settleApp(appId: string, settlement: Settlement): Promise<void> {
    const [runId, sessionId] = [this.#runId, this.#sessionId];
    if (settlement === 'set-aside' && sessionId) return setAsideWork(appId, runId, sessionId);
    if (!settlement.startsWith('commit')) return snapshotRollback(appId, runId);
    if (settlement === 'commit-undoably') await keepVersionBefore(appId, runId, sessionId);
    await snapshotCommit(appId, runId);
    if (settlement === 'commit-repair') await noteResult(appId);
  }
}

/** The permission store may be unreadable, and the run must end all the same. The network is off then. */
function attempt(step: () => void): void {
  try {
    step();
  } catch (error) {
    console.warn('[writing-run]', error);
  }
}

let recovery: Promise<void> | undefined;

/** Once per process: rolls back runs interrupted by a crash before anything new is written. */
export function rollBackInterruptedRuns(): Promise<void> {
  recovery ??= recoverInterruptedRuns();
  return recovery;
}

async function takeTurn(key: string, signal: AbortSignal): Promise<EndTurn> {
  const before = turns.get(key) ?? Promise.resolve();
  const { promise: over, resolve: endTurn } = Promise.withResolvers<void>();
  const last = before.then(() => over);
  turns.set(key, last);
  last.then(() => turns.get(key) === last && turns.delete(key));
  const stopped = new Promise((resolve) => signal.addEventListener('abort', resolve));
  if (!signal.aborted) await Promise.race([before, stopped]);
  return endTurn;
}
