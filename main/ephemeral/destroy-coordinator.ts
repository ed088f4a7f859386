// Tears a temporary host down in a fixed order. A failed step is recorded and never stops the rest.
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from '@kivostrell/desktop-runtime/interface';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { lookupEphemeralPartition, unregisterEphemeralPartition } from './partitions.ts';
import type { DestroyReason, EphemeralRunContext, TerminalState } from './run-context.ts';
import { getInFlightCount, markClosing, unregister } from './target-registry.ts';

interface FinalizeJournal {
  version: 1;
  sessionId: string;
  reason: DestroyReason;
  terminalState: TerminalState;
  startedAt: string;
  finishedAt: string;
  stepsCompleted: string[];
  errors: Record<string, string>;
  /** The operations that were still running when the drain gave up. */
  drainForceKilled: number;
}

type Hook = (context: EphemeralRunContext) => unknown;

export interface DestroyHooks {
  stopAsyncSources: Hook;
  destroyWebContentsView: Hook;
  closeSessionHandles?: Hook;
  /** Replaces the coordinator's own clearing. */
  clearPartitionStorage?: Hook;
  archivePromotedObservability: Hook;
  unmountAndRemoveStaging: Hook;
  releaseLocks?: Hook;
}

const defaultOptions = {
  drainTimeoutMs: 2000,
  closeHandlesTimeoutMs: 5000,
  clearPartitionTimeoutMs: 3000,
};
export type DestroyOptions = typeof defaultOptions;

export const JOURNAL_FOLDER = 'session';
const drainIntervalMs = 10;
const epoch = new Date(0).toISOString();

export class DestroyCoordinator {
  readonly #hooks: DestroyHooks;
  readonly #options: DestroyOptions;
  readonly #pending = new Map<string, Promise<FinalizeJournal>>();

  constructor(hooks: DestroyHooks, options: Partial<DestroyOptions> = {}) {
    this.#hooks = hooks;
    this.#options = { ...defaultOptions, ...options };
  }

  /** Never rejects. A second call joins the first, whose reason stays. */
  destroy(context: EphemeralRunContext, reason: DestroyReason): Promise<FinalizeJournal> {
    const { sessionId, lifecycleState: state, closeReason = reason } = context;
    if (state === 'destroyed' || state === 'destroy_failed') {
      return Promise.resolve({
        ...newJournal(sessionId, closeReason, epoch),
        terminalState: state,
      });
    }
    let result = this.#pending.get(sessionId);
    if (!result) {
      result = this.#run(context, reason).finally(() => this.#pending.delete(sessionId));
      this.#pending.set(sessionId, result);
    }
    return result;
  }

  async #run(context: EphemeralRunContext, reason: DestroyReason): Promise<FinalizeJournal> {
    const hooks = { closeSessionHandles() {}, releaseLocks() {}, ...this.#hooks };
    const options = this.#options;
    const { sessionId, viewId } = context;
    const journal = newJournal(sessionId, reason, new Date().toISOString());
    const step = async (name: string, work: Hook) => {
      try {
        await work(context);
        journal.stepsCompleted.push(name);
      } catch (error) {
        journal.errors[name] = stringifyError(error);
        journal.terminalState = 'destroy_failed';
      }
    };

    context.closeReason = reason;
    markClosing(viewId);
    await step('mark', () =>
      writeJournal(context, 'closing.json', {
        version: 1,
        sessionId,
        reason,
        lifecycleStateAtMark: context.lifecycleState,
        startedAt: journal.startedAt,
      }),
    );
    journal.drainForceKilled = await drain(viewId, options.drainTimeoutMs);
    await step('stopAsyncSources', hooks.stopAsyncSources);
    await step('destroyView', hooks.destroyWebContentsView);
    // Before the clearing, which fails on files that are still open.
    await step('closeHandles', limited(hooks.closeSessionHandles, options.closeHandlesTimeoutMs));
    const clear = hooks.clearPartitionStorage ?? clearPartition;
    await step('clearPartition', limited(clear, options.clearPartitionTimeoutMs));
    const isCleared = journal.terminalState === 'destroyed' && journal.drainForceKilled === 0;
    unregisterEphemeralPartition(context.partitionId, isCleared);
    if (reason === 'promoted') await step('archive', hooks.archivePromotedObservability);
    // After a failed archive, the workspace holds the only copy of the logs.
    if (!journal.errors.archive) await step('removeStaging', hooks.unmountAndRemoveStaging);
    journal.finishedAt = new Date().toISOString();
    await step('finalize', () => writeJournal(context, 'finalize.json', journal));
    await step('releaseLocks', hooks.releaseLocks);

    context.lifecycleState = journal.terminalState;
    unregister(viewId);
    return journal;
  }
}

/** A page can end without a teardown, as when its window is closed. */
export function registerWcvExternalDestroyListener(
  page: Pick<Page, 'once'>,
  context: EphemeralRunContext,
  coordinator: DestroyCoordinator,
): void {
  page.once('destroyed', () => {
    if (context.lifecycleState !== 'active') return;
    console.warn(
      `[destroy:${context.sessionId}] WCV externally destroyed — triggering crash_recovery`,
    );
    void coordinator.destroy(context, 'crash_recovery');
  });
}

export const stringifyError = (error: unknown) =>
  error instanceof Error ? `${error.name}: ${error.message}` : String(error);

const newJournal = (sessionId: string, reason: DestroyReason, at: string): FinalizeJournal => ({
  version: 1,
  sessionId,
  reason,
  terminalState: 'destroyed',
  startedAt: at,
  finishedAt: at,
  stepsCompleted: [],
  errors: {},
  drainForceKilled: 0,
});

async function writeJournal(context: EphemeralRunContext, name: string, journal: object) {
  const folder = join(context.observabilityRoot, JOURNAL_FOLDER);
  await mkdir(folder, { recursive: true });
  await atomicWrite(join(folder, name), JSON.stringify(journal, null, 2));
}

/** Returns how many operations are still running. */
async function drain(viewId: string, timeoutMs: number): Promise<number> {
  const deadline = performance.now() + timeoutMs;
  while (getInFlightCount(viewId) > 0 && performance.now() < deadline) await pause(drainIntervalMs);
  return getInFlightCount(viewId);
}

const clearPartition: Hook = ({ partitionId }) =>
  lookupEphemeralPartition(partitionId)?.__session.clearData();

const limited =
  (hook: Hook, timeoutMs: number): Hook =>
  (context) =>
    new Promise((resolve, reject) => {
      const timer = setTimeout(reject, timeoutMs, new Error(`timed out after ${timeoutMs} ms`));
      Promise.try(hook, context)
        .then(resolve, reject)
        .finally(() => clearTimeout(timer));
    });
