// Connects the watchdog to a run, and acts on the stalls that it reports.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { gateCounts } from '../../contracts/authoring/delivery-ledger.ts';
import { parseEventJsonl } from '../../contracts/authoring/workflow-events.ts';
import { WORKSPACE_FILES } from '../../contracts/authoring/workspace.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { describeLockTimeout } from '../children/run-cli.ts';
import { commandOutputText } from '../children/run-command.ts';
import { KivoappAuthoringWorkflow } from '../cli-workflow/authoring-workflow.ts';
import { diagnosticLines } from '../runs/reporting.ts';
import type { HostAutoDeliverController } from '../supervision/auto-deliver.ts';
import { startAuthoringWatchdog } from '../supervision/watchdog.ts';
import type { EntryFingerprint, Execution } from './execution.ts';
import { INTENT_STALL_REASON } from './run.ts';
import { agentTexts } from './texts.ts';

const AUTHORING_TERMINAL_STALL_MS = 180_000;

const TIMINGS = {
  intervalMs: 3000,
  intentStallMs: 60_000,
  fallbackMs: 120_000,
  fallbackSilenceMs: 45_000,
  // Long, because the delivery ends the prompt: a model may pause between two files.
  autoDeliverGraceMs: 60_000,
  silenceMs: 90_000,
  silenceTerminalMs: AUTHORING_TERMINAL_STALL_MS,
  nudgeMs: 45_000,
};

export class Supervisor {
  readonly #execution: Execution;
  readonly #hostAutoDeliver: HostAutoDeliverController;
  /** These hold for all prompts of the run. */
  readonly #state = {
    stuckDispatched: false,
    entrySeenAt: 0,
    seenEntry: null as EntryFingerprint,
    isFallbackInFlight: false,
    hasEnteredFallback: false,
  };

  constructor(execution: Execution, hostAutoDeliver: HostAutoDeliverController) {
    this.#execution = execution;
    this.#hostAutoDeliver = hostAutoDeliver;
  }

  /** Watches one prompt, until the returned function is called. */
  watch(attemptLabel: string, getLastMsgAt: () => number): () => void {
    const execution = this.#execution;
    const { run, gates, input } = execution;
    const state = this.#state;
    const timer = startAuthoringWatchdog<NonNullable<EntryFingerprint>>({
      ...TIMINGS,
      attemptLabel,
      attemptStartedAt: Date.now(),
      appId: run.order.appId,
      runId: run.order.runId,
      choiceOnlyRun: execution.isChoiceOnly,
      inputStream: input,
      hostAutoDeliver: this.#hostAutoDeliver,
      getDoneSent: () => run.signal.aborted,
      isAborted: () => run.signal.aborted,
      getChoiceAskCardSeen: () => execution.choiceAskCardSeen,
      getAwaitingUserInput: () => input.awaitingUserInput,
      getSawAnyTool: () => execution.sawAnyTool,
      getHasEmittedNextAction: () => gates.nextActionEmittedAt > 0,
      getNextActionEmittedAt: () => gates.nextActionEmittedAt,
      getProviderRetryUntilAt: () => execution.providerRetryUntilAt,
      // The time that the user took to answer is not the agent's silence.
      getLastMsgAt: () => Math.max(getLastMsgAt(), input.lastUserInputAt),
      getLastUserInputAt: () => input.lastUserInputAt,
      getMissingGates: () => gates.missingGates,
      getPreviewCandidate: (appId) => run.server.installedApps.getPreviewCandidate(appId),
      hasAuthoredEntry: execution.hasAuthoredEntry,
      getEntryFingerprint: () => execution.readEntryFingerprint(),
      getBaselineEntryFingerprint: () => execution.preparedEntryFingerprint,
      sameEntryFingerprint: (one, other) =>
        one?.mtimeMs === other?.mtimeMs && one?.size === other?.size,
      getStuckDispatched: () => state.stuckDispatched,
      setStuckDispatched: (value) => (state.stuckDispatched = value),
      getAuthoredEntryFirstSeenAt: () => state.entrySeenAt,
      setAuthoredEntryFirstSeenAt: (time) => (state.entrySeenAt = time),
      getAuthoredEntryLastFingerprint: () => state.seenEntry,
      setAuthoredEntryLastFingerprint: (entry) => (state.seenEntry = entry),
      getHostFallbackAuthoringInFlight: () => state.isFallbackInFlight,
      setHostFallbackAuthoringInFlight: (value) => (state.isFallbackInFlight = value),
      getHostFallbackAuthoringBlocked: () => state.hasEnteredFallback,
      setHostFallbackAuthoringBlocked: (value) => (state.hasEnteredFallback = value),
      onIntentStall: ({ stallMs }) => this.#onIntentStall(stallMs),
      onFallbackAuthoringBlocked: () => this.#onFallbackAuthoringBlocked(),
      sendAuthoringStall: (reason, _missing, elapsedMs) =>
        this.sendAuthoringStall(reason, elapsedMs),
      emitProgressPhase: gates.emitProgressPhase,
      send: run.send,
    });
    return () => clearInterval(timer);
  }

  /** Ends the run, unless a replay of its events shows that all gates have passed after all. */
  sendAuthoringStall(reason: string, elapsedMs: number | null = null): void {
    const execution = this.#execution;
    const { run, gates } = execution;
    if (run.signal.aborted) return;
    const missingGates = gates.reconcileLedgerFromWorkspaceEvents(`stall_${reason}`).missingAfter;
    if (missingGates.length === 0) return;

    execution.forgetSession();
    const { passed, total } = gateCounts(gates.ledger);
    const diagnostic = diagnosticLines({
      reason,
      runId: run.order.runId,
      elapsed: `${elapsedMs ?? '-'}ms`,
      missingGates: missingGates.join(', '),
      ledgerPassed: `${passed}/${total}`,
    });
    console.warn(`[chat] authoring stalled ${run.ids} ${diagnostic.replaceAll('\n', '; ')}`);
    const evidenceRef = execution.recordFailedEnd(reason);
    run.report('authoring_stall_terminal', { reason, elapsedMs, missingGates, evidenceRef });
    const message =
      reason === 'retryExhausted'
        ? run.t('run.retryExhausted', { gates: missingGates.join(', ') })
        : run.t('run.stalled');
    const code = `authoring_stall_${reason}`;
    execution.uploadDiagnostic({ appId: run.order.appId, code, message, diagnostic });
    execution.input.close('authoring-stall');
    run.giveUp(message, { reason, missingGates, evidenceRef });
  }

  #onIntentStall(stallMs: number): void {
    const { run } = this.#execution;
    console.warn(`[intent-stall] ${run.ids} stallMs=${stallMs}`);
    run.abortController.abort(INTENT_STALL_REASON);
    run.report('host_intent_stall', { stallMs, since: 'next_action' });
  }

  /** The host never writes the app itself: it sees to the workspace and reminds the agent. */
  async #onFallbackAuthoringBlocked(): Promise<void> {
    const execution = this.#execution;
    const { run } = execution;
    try {
      if (!existsSync(join(run.order.cwd, WORKSPACE_FILES.lock))) await this.#prepareAgain();
      execution.input.push(agentTexts.writeTheApp);
    } catch (error) {
      execution.lastSdkError = messageOf(error);
      run.report('host_fallback_authoring_failed', { error: execution.lastSdkError });
    }
  }

  async #prepareAgain(): Promise<void> {
    const { run, gates, existingApp, sourceRefs } = this.#execution;
    const { appId, runId, cwd: dir } = run.order;
    const result = await new KivoappAuthoringWorkflow(run.server.config).prepare({
      appId,
      runId,
      dir,
      sourceRefs,
      op: existingApp ? 'update' : 'create',
      signal: run.signal,
      onLockWait: (wait) =>
        run.report('director_lock_wait', { source: 'host_fallback_prepare', ...wait }),
    });
    for (const event of parseEventJsonl(result.stdout)) gates.forwardKivostrellEvent(event);
    if (result.lockTimedOut) throw new Error(describeLockTimeout(result, run.order.locale));
    if (result.code === 0) return;
    throw new Error(commandOutputText(result).slice(0, 2000) || 'host fallback prepare failed');
  }
}
