// Keeps a run's delivery ledger current. The same workflow event may arrive in a tool result, in
// the output of the host's own command and in a replay; its number makes it count once.
import {
  createLedger,
  type DeliveryLedger,
  type GateOutcome,
  gateCounts,
  missingHardGates,
  transitionGate,
} from '../../contracts/authoring/delivery-ledger.ts';
import type { ProgressPhase } from '../../contracts/authoring/progress.ts';
import type { WorkflowEvent } from '../../contracts/authoring/workflow-events.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import type { LedgerStore } from '../runs/ledger-store.ts';
import type { Send } from '../runs/reporting.ts';
import { RUN_EVENT_BUFFER_LIMIT } from '../runs/run-event-stream.ts';
import { eventToLegacySse, readWorkflowEventsFromWorkspace } from '../runs/workflow-events.ts';
import { suggestFix } from '../runtime/command-classifier.ts';
import type { RunFailureRecord } from './failures.ts';
import { createGateTranslator, type ProgressStep } from './texts.ts';

interface GateTrackerOptions {
  runId: string;
  appId: string;
  cwd: string;
  existingApp: boolean;
  locale: Locale;
  store: Pick<LedgerStore, 'appendTransition'>;
  /** An `error` ends the run. */
  send: Send;
  onPrepared?(): void;
}

const STAGE_PROGRESS: Record<NonNullable<WorkflowEvent['stage']>, [ProgressPhase, ProgressStep]> = {
  prepare: ['design', 'prepare'],
  deliver: ['autotest', 'check'],
  validate: ['autotest', 'check'],
  pack: ['autotest', 'check'],
  test: ['autotest', 'check'],
  install: ['install', 'install'],
};

export class GateTracker {
  readonly ledger: DeliveryLedger;
  /** What went wrong in the run, oldest first. */
  readonly failures: RunFailureRecord[] = [];
  readonly t: ReturnType<typeof createGateTranslator>;
  phase: ProgressPhase = 'requirement';
  /** When `kivoapp` last told the agent what to do next; 0 before that. */
  nextActionEmittedAt = 0;

  readonly #options: GateTrackerOptions;
  readonly #completion = Promise.withResolvers<void>();
  readonly #seenSeqs = new Set<number>();
  #lastSeq: number | undefined;

  constructor(options: GateTrackerOptions) {
    this.#options = options;
    this.t = createGateTranslator(options.locale);
    this.ledger = createLedger(options);
  }

  /** Resolves when the last gate has passed. */
  get completion(): Promise<void> {
    return this.#completion.promise;
  }

  get isComplete(): boolean {
    return this.ledger.status === 'done';
  }

  get missingGates(): string[] {
    return [...missingHardGates(this.ledger)];
  }

  readonly recordFailure = (failure: RunFailureRecord): void => void this.failures.push(failure);

  readonly emitProgressPhase = (
    phase: ProgressPhase,
    step?: ProgressStep,
    label?: string,
  ): void => {
    this.phase = phase;
    const text = step && this.t(`progress.${step}`);
    this.#options.send('progress_event', { phase, text, label });
  };

  emitGate(gate: string, state: GateOutcome, reason: string | null = null): void {
    const { appId, runId, store, send } = this.#options;
    const { ledger } = this;
    const { transition } = transitionGate(ledger, { gate, state, reason });
    if (!transition) return;
    const stored = store.appendTransition(appId, runId, transition);
    if (!stored.ok) {
      const detail = stored.reason || 'delivery ledger append failed';
      this.recordFailure({ source: 'sdk-server', gate, state: 'failed', reason: detail });
      const message = this.t('ledger.notWritten');
      send('error', { message, reason: 'ledger_append_failed', detail, gate });
      return;
    }
    if (state === 'failed') this.recordFailure({ source: 'sdk-server', gate, state, reason });
    const counts = gateCounts(ledger);
    send('delivery_event', {
      gate,
      state,
      reason,
      counts,
      gates: structuredClone(ledger.gates),
      ledgerStatus: ledger.status,
      ...(state === 'failed' && suggestFix({ gate, reason })),
    });
    if (!this.isComplete) return;
    const message = 'Delivery gates passed; finalizing app state.';
    send('health_event', { kind: 'gates_complete', state: 'finalizing', counts, message });
    this.#completion.resolve();
  }

  readonly forwardKivostrellEvent = (event: WorkflowEvent, { replay = false } = {}): void => {
    const { runId, send, onPrepared } = this.#options;
    const { type, kind, stage, status, seq } = event;
    if (event.runId !== runId) {
      const ids = { expectedRunId: runId, actualRunId: event.runId ?? null };
      send('health_event', { kind: 'runId_mismatch', ...ids, seq });
      return;
    }
    if (!this.#rememberEventSeq(seq, replay)) return;
    if (kind === 'stage' && stage === 'prepare' && status === 'completed') onPrepared?.();
    const failure = failureOf(event);
    if (failure) this.recordFailure(failure);
    if (type === 'next_action') this.nextActionEmittedAt = Date.now();
    const isStageStart = type === 'audit' && kind === 'stage' && status === 'started';
    if (isStageStart && stage && Object.hasOwn(STAGE_PROGRESS, stage)) {
      this.emitProgressPhase(...STAGE_PROGRESS[stage], `${stage}_started`);
    }
    send('kivostrell_event', event);
    this.#sendDerivedEvents(event);
  };

  /** Applies the events in the run's log that were missed. Reads nothing once all gates passed. */
  readonly reconcileLedgerFromWorkspaceEvents = (reason: string) => {
    const missingBefore = this.missingGates;
    if (missingBefore.length === 0) return { missingBefore, missingAfter: missingBefore };
    const transitionsBefore = this.ledger.transitions.length;
    const replay = readWorkflowEventsFromWorkspace(this.#options);
    for (const event of replay.events) this.forwardKivostrellEvent(event, { replay: true });
    const result = {
      missingBefore,
      missingAfter: this.missingGates,
      replayedEvents: replay.events.length,
      transitioned: this.ledger.transitions.length - transitionsBefore,
      unavailableReason: replay.reason,
    };
    const truncated = replay.truncated === true;
    this.#options.send('health_event', {
      kind: 'workspace_event_replay',
      reason,
      ...result,
      truncated,
    });
    return result;
  };

  /** False for a repeat. An event without a number is always new. */
  #rememberEventSeq(seq: number | undefined, isReplay: boolean): boolean {
    if (seq === undefined || !Number.isInteger(seq)) return true;
    if (this.#seenSeqs.has(seq)) return false;
    this.#seenSeqs.add(seq);
    if (this.#seenSeqs.size > RUN_EVENT_BUFFER_LIMIT) {
      const [oldest = seq] = this.#seenSeqs;
      this.#seenSeqs.delete(oldest);
    }
    const after = this.#lastSeq ?? seq;
    if (!isReplay && seq > after + 1) {
      this.#options.send('health_event', { kind: 'seq_gap', after, before: seq });
    }
    this.#lastSeq = Math.max(after, seq);
    return true;
  }

  /** The end of the tool's workflow is not the end of the run, which may still repair the app. */
  #sendDerivedEvents(source: WorkflowEvent): void {
    const { send } = this.#options;
    for (const { event, data } of eventToLegacySse(source)) {
      if (event === 'delivery_event') this.emitGate(data.gate, data.state, data.reason);
      else if (event === 'done') send('health_event', { kind: 'delivery_done_observed', data });
      else if (event === 'error') {
        send('health_event', { kind: 'delivery_error_suppressed_for_repair', error: data.message });
      } else if (event !== 'kivostrell_event') send(event, data);
    }
  }
}

function failureOf(event: WorkflowEvent): RunFailureRecord | undefined {
  const { type, gate, state, stage, errorCount, warningCount, criticalCount, errors } = event;
  const { source = 'kivostrell-cli', reason = null, error = null } = event;
  if (type === 'gate' && state === 'failed') {
    return { source, gate, state, reason, errorCount, warningCount, criticalCount, errors };
  }
  if (type === 'terminate' && event.ok === false) return { source, kind: 'terminate', error };
  if (type === 'audit' && event.status === 'failed') {
    return { source, kind: 'stage', stage, error: error ?? reason };
  }
  return undefined;
}
