// Reduces a run's low-level signals to what it is doing now, and notices when it has stalled.
// It keeps no timer: its owner asks whenever it wants to know.

export const STALL_THRESHOLD_SEC = 120;
const MODEL_SWITCH_LINGER_MS = 5_000;

export interface ActivitySignal {
  runId?: string;
  /** Names that the tracker doesn't know only count as a sign of life. */
  activity: string;
  ts?: number;
  toolName?: string;
  toolDetail?: string;
  approvalPending?: boolean;
  willRetry?: boolean;
  fromModel?: string;
  toModel?: string;
  reason?: string;
  stopReason?: string;
}

type Kind =
  | 'thinking'
  | 'writing'
  | 'tool_calling'
  | 'approval_pending'
  | 'compacting'
  | 'compacting_retry'
  | 'model_switching'
  | 'idle'
  | 'error';

type Tool = Pick<ActivitySignal, 'toolName' | 'toolDetail'>;
type ModelSwitch = Pick<ActivitySignal, 'fromModel' | 'toModel' | 'reason'>;

interface RunActivity extends Tool, ModelSwitch {
  kind: Kind | 'stalled';
  runId?: string;
  silentDurationSec: number;
  /** Since the current kind began. */
  elapsedSec: number;
  ts: number;
}

interface TaskHeartbeat<Scope> {
  type: 'task_heartbeat';
  scope: Scope;
  taskId: string;
  signal: 'alive' | 'stalled' | 'recovered';
  silentDurationSec: number;
  elapsedSec: number;
  activity: RunActivity;
  seq: number;
}

interface RunState {
  kind: Kind;
  kindSince: number;
  lastSignalAt: number;
  tool?: Tool;
  modelSwitch?: ModelSwitch;
  modelSwitchAt: number;
  errorReason?: string;
  wasStalled: boolean;
  heartbeatSeq: number;
}

export class RunActivityTracker {
  readonly #runs = new Map<string, RunState>();

  static idleActivity(): RunActivity {
    return { kind: 'idle', silentDurationSec: 0, elapsedSec: 0, ts: Date.now() };
  }

  startRun(runId: string): void {
    const now = Date.now();
    this.#runs.set(runId, {
      kind: 'thinking',
      kindSince: now,
      lastSignalAt: now,
      modelSwitchAt: 0,
      wasStalled: false,
      heartbeatSeq: 0,
    });
  }

  endRun(runId: string): void {
    this.#runs.delete(runId);
  }

  hasRun(runId: string): boolean {
    return this.#runs.has(runId);
  }

  pushSignal(signal: ActivitySignal): void {
    const run = signal.runId ? this.#runs.get(signal.runId) : undefined;
    if (!run) return;
    run.lastSignalAt = signal.ts ?? Date.now();
    const kind = applySignal(run, signal);
    if (kind === run.kind) return;
    run.kind = kind;
    run.kindSince = run.lastSignalAt;
  }

  getActivity(runId: string): RunActivity | undefined {
    const run = this.#runs.get(runId);
    if (!run) return undefined;
    const ts = Date.now();
    const secondsSince = (time: number) => Math.round((ts - time) / 1000);
    const silentDurationSec = secondsSince(run.lastSignalAt);
    const isStalled = awaitsModel(run) && silentDurationSec >= STALL_THRESHOLD_SEC;
    const since = isStalled ? run.lastSignalAt + STALL_THRESHOLD_SEC * 1000 : run.kindSince;
    const error = run.kind === 'error' && { reason: run.errorReason };
    const details = Object.entries({ ...run.tool, ...run.modelSwitch, ...error });
    return {
      kind: isStalled ? 'stalled' : run.kind,
      runId,
      silentDurationSec,
      elapsedSec: secondsSince(since),
      ts,
      ...Object.fromEntries(details.filter(([, value]) => value !== undefined)),
    };
  }

  buildHeartbeat<Scope>(runId: string, scope: Scope): TaskHeartbeat<Scope> | undefined {
    const [run, activity] = [this.#runs.get(runId), this.getActivity(runId)];
    if (!run || !activity) return undefined;
    const { kind, silentDurationSec, elapsedSec } = activity;
    const lifeSign = run.wasStalled ? 'recovered' : 'alive';
    run.wasStalled = kind === 'stalled';
    return {
      type: 'task_heartbeat',
      scope,
      taskId: runId,
      signal: run.wasStalled ? 'stalled' : lifeSign,
      silentDurationSec,
      elapsedSec,
      activity,
      seq: ++run.heartbeatSeq,
    };
  }
}

/** Only then is silence suspicious: a tool, the user or a compaction may take any time. */
const awaitsModel = ({ kind }: RunState) => kind === 'thinking' || kind === 'model_switching';

/** Records the signal's details and returns the kind that follows from it. */
function applySignal(run: RunState, signal: ActivitySignal): Kind {
  const { toolName, toolDetail, fromModel, toModel, reason } = signal;
  switch (signal.activity) {
    case 'rpc_ack':
    case 'agent_start':
      return 'thinking';
    case 'delta':
      if (run.lastSignalAt - run.modelSwitchAt > MODEL_SWITCH_LINGER_MS) delete run.modelSwitch;
      return awaitsModel(run) ? 'writing' : run.kind;
    case 'tool_start':
      run.tool = { toolName, toolDetail };
      return 'tool_calling';
    case 'tool_update':
      if (toolDetail) run.tool = { ...run.tool, toolDetail };
      return 'tool_calling';
    case 'tool_result':
      if (signal.approvalPending) return 'approval_pending';
      delete run.tool;
      return 'thinking';
    case 'compaction_start':
      return 'compacting';
    case 'compaction_end':
      return signal.willRetry ? 'compacting_retry' : 'thinking';
    case 'model_fallback':
      run.modelSwitch = { fromModel, toModel, reason };
      run.modelSwitchAt = run.lastSignalAt;
      return 'model_switching';
    case 'agent_end':
      return 'idle';
    case 'agent_error':
      run.errorReason = reason ?? signal.stopReason;
      return 'error';
    default:
      return run.kind;
  }
}
