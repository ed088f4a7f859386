// What the chat page shows of a run's progress. It never moves backwards, ignores other runs, and
// takes "done" only from the delivery ledger, never from the model or the host.
import {
  type GateCounts,
  gateCounts,
  type LedgerSnapshot,
} from '../../contracts/authoring/delivery-ledger.ts';
import {
  type ProgressEvent,
  type ProgressPhase,
  phaseIndexOf,
} from '../../contracts/authoring/progress.ts';
import { isOneOf } from '../../contracts/records.ts';

export interface ReducerState {
  runId: string | null;
  phase: ProgressPhase;
  checkpoint: string | null;
  /** Never decreases within a phase. */
  score: number;
  phaseIndex: number;
  seq: number;
  terminal: boolean;
  summary: string;
  recentActions: string[];
  /** The content of the model's done card. */
  doneDraft: object | null;
  ledgerSnapshot: (LedgerSnapshot & { counts: GateCounts }) | null;
  hostReady: boolean;
  /** The last refused inputs, for diagnosis. */
  dropped: { reason: DropReason; event: unknown }[];
}

type DropReason =
  | 'terminal-absorbed'
  | 'runid-mismatch'
  | 'phase-regress'
  | 'seq-regress'
  | 'host-ready-runid-mismatch'
  | 'snapshot-stale';

export type ProgressAction =
  | { type: 'reset' | 'run_started'; runId?: string | null }
  | { type: 'progress_event'; event: ProgressEvent }
  | { type: 'card_working'; summary?: string; action?: string }
  | { type: 'card_done'; payload?: object }
  | { type: 'preview_candidate'; payload?: object }
  | { type: 'host_ready'; runId?: string }
  // A "failed" snapshot is final here, while a ledger can recover: send it once the run has ended.
  | { type: 'ledger_snapshot'; snapshot?: LedgerSnapshot }
  | { type: 'snapshot_merge'; snapshot?: Partial<ReducerState> };

const maxRecentActions = 5;
const maxDropped = 20;
const defaultErrorSummary = '出了点问题，可以再试一次';

export function createInitialState(runId: string | null = null): ReducerState {
  return {
    runId,
    phase: 'requirement',
    checkpoint: null,
    score: 0,
    phaseIndex: 0,
    seq: -1,
    terminal: false,
    summary: '',
    recentActions: [],
    doneDraft: null,
    ledgerSnapshot: null,
    hostReady: false,
    dropped: [],
  };
}

export function reduce(state: ReducerState, action: ProgressAction): ReducerState {
  if (action.type === 'reset' || action.type === 'run_started') {
    return createInitialState(action.runId);
  }
  if (state.terminal) return drop(state, 'terminal-absorbed', action);
  switch (action.type) {
    case 'progress_event':
      return advance(state, action.event);
    case 'card_working':
      return {
        ...state,
        summary: action.summary ?? state.summary,
        recentActions: action.action
          ? [...state.recentActions, action.action].slice(-maxRecentActions)
          : state.recentActions,
      };
    case 'card_done':
      return { ...state, doneDraft: action.payload ?? action };
    case 'host_ready':
      return isOtherRun(state, action.runId)
        ? drop(state, 'host-ready-runid-mismatch', action)
        : { ...state, hostReady: true };
    case 'ledger_snapshot':
      return action.snapshot ? applyLedger(state, action.snapshot) : state;
    case 'snapshot_merge':
      return action.snapshot ? merge(state, action.snapshot) : state;
    default:
      return state;
  }
}

function advance(state: ReducerState, event: ProgressEvent): ReducerState {
  if (isOtherRun(state, event.runId)) return drop(state, 'runid-mismatch', event);
  const next = inPhase(event.phase);
  const seq = event.seq ?? state.seq + 1;
  const isSamePhase = next.phaseIndex === state.phaseIndex;
  if (next.phaseIndex < state.phaseIndex) return drop(state, 'phase-regress', event);
  // The sequence restarts in a new phase.
  if (isSamePhase && seq <= state.seq) return drop(state, 'seq-regress', event);
  const summary = event.text || state.summary;
  if (event.phase === 'error') {
    return { ...state, ...next, seq, terminal: true, summary: summary || defaultErrorSummary };
  }
  const score = Math.max(isSamePhase ? state.score : 0, event.score ?? 0);
  return { ...state, ...next, seq, checkpoint: event.checkpoint ?? null, score, summary };
}

function applyLedger(state: ReducerState, snapshot: LedgerSnapshot): ReducerState {
  const counts = gateCounts(snapshot);
  const next = { ...state, ledgerSnapshot: { ...snapshot, counts } };
  if (counts.passed === counts.total) {
    return { ...next, ...inPhase('done'), terminal: true, score: 100 };
  }
  const hasFailed = isOneOf(['failed', 'aborted', 'expired'], snapshot.status);
  return hasFailed ? { ...next, ...inPhase('error'), terminal: true } : next;
}

function merge(state: ReducerState, snapshot: Partial<ReducerState>): ReducerState {
  const { seq, phase } = snapshot;
  if (seq !== undefined && seq <= state.seq) {
    return drop(state, 'snapshot-stale', { snapshotSeq: seq, localSeq: state.seq });
  }
  const isAhead = phase && phaseIndexOf(phase) >= state.phaseIndex;
  return {
    ...state,
    ...(isAhead && { ...inPhase(phase), checkpoint: snapshot.checkpoint ?? state.checkpoint }),
    runId: snapshot.runId || state.runId,
    seq: seq ?? state.seq,
    summary: state.summary || snapshot.summary || '',
    doneDraft: state.doneDraft ?? snapshot.doneDraft ?? null,
    ledgerSnapshot: snapshot.ledgerSnapshot ?? state.ledgerSnapshot,
    hostReady: state.hostReady || snapshot.hostReady === true,
    terminal: snapshot.terminal === true,
  };
}

const inPhase = (phase: ProgressPhase) => ({ phase, phaseIndex: phaseIndexOf(phase) });

function isOtherRun(state: ReducerState, runId: string | undefined): boolean {
  return Boolean(state.runId && runId && state.runId !== runId);
}

function drop(state: ReducerState, reason: DropReason, event: unknown): ReducerState {
  return { ...state, dropped: [...state.dropped, { reason, event }].slice(-maxDropped) };
}
