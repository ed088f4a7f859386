// The events that the engine emits. Types only, so pages can import them. A run emits deltas, tool
// events and gates as they happen, then exactly one `run_ended`. Later events report background
// work and do not affect the run.
import type { RefusalCode } from '@kivostrell/protocol-proxy/refusal';

/** The engine's current activity, as shown by the shell. */
export type OpPhase =
  | 'starting'
  | 'planning'
  | 'reading'
  | 'writing'
  | 'editing'
  | 'executing'
  | 'verifying'
  | 'thinking'
  | 'compacting'
  | 'fetching'
  | 'probing'
  | 'rendering'
  | 'indexing'
  | 'waiting-user'
  | 'awaiting-confirmation'
  | 'retrying'
  | 'sub-agent'
  | 'done'
  | 'aborted';

/** Why a run ended. `completed` includes a run that is waiting for the user's answer. */
export type RunEndReason =
  | 'completed'
  | 'aborted'
  | 'error'
  | 'timeout'
  /** The run used up its model rounds. */
  | 'max_rounds';

export type EngineErrorCode =
  | RefusalCode
  /** The official channel's quota is used up. */
  | 'QUOTA_EXCEEDED'
  /** The response did not start in time, or it stalled. */
  | 'upstream_timeout'
  /** The provider's response is not valid model output. */
  | 'upstream_error'
  /** The provider's filter stopped an answer that had begun. */
  | 'answer_withheld'
  /** The session already has an active run. */
  | 'run_in_progress'
  | 'engine_error';

export interface RunStats {
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens: number;
  cacheCreationTokens: number;
  reasoningTokens: number;
  /** From the price table; null when the model has no price there. */
  estimatedCostUsd: number | null;
  elapsedMs: number;
  modelCalls: number;
  toolCalls: number;
}

export interface DeltaEvent {
  type: 'delta';
  /** The next piece of the answer; the pieces joined are the whole answer. */
  text: string;
}

export interface ThinkingEvent {
  type: 'thinking';
  text: string;
}

export interface TypingEvent {
  type: 'typing';
  active: boolean;
}

/** Emitted when the phase changes, and repeated every 15 s as a heartbeat. */
export interface PhaseEvent {
  type: 'phase';
  phase: OpPhase;
  elapsedMs: number;
}

export interface ToolStartEvent {
  type: 'tool_start';
  toolCallId: string;
  name: string;
  input: unknown;
}

export interface ToolProgressEvent {
  type: 'tool_progress';
  toolCallId: string;
  name: string;
  text: string;
}

export interface ToolEndEvent {
  type: 'tool_end';
  toolCallId: string;
  name: string;
  /** The tool can change nothing, in an app or elsewhere. */
  onlyReads?: true;
  isError: boolean;
  /** The first 500 characters of the result. */
  summary: string;
  durationMs: number;
}

/** The request failed and will be retried after the delay. */
export interface RetryEvent {
  type: 'api_retry';
  attempt: number;
  maxAttempts: number;
  waitMs: number;
  code: EngineErrorCode;
  error: string;
}

/** The run's cumulative usage, emitted after every model call. */
export interface UsageEvent {
  type: 'usage_update';
  inputTokens: number;
  outputTokens: number;
  totalTokens: number;
  estimatedCostUsd: number | null;
  /** How full the model's working context is, 0 to 100. */
  contextPct: number;
}

export interface GateOption {
  id: string;
  label: string;
  style?: 'primary' | 'danger' | 'ghost';
}

/**
 * A tool call needs the user's approval. The run is paused until `confirmAction(toolUseId, …)` or
 * an abort; there is no approval by timeout.
 */
export interface ConfirmRequestEvent {
  type: 'confirm_request';
  confirmationId: string;
  toolUseId: string;
  /** The id in the call's `tool_start`. Unlike `toolUseId`, it can repeat across conversations. */
  toolCallId: string;
  toolName: string;
  title: string;
  description: string;
  severity: 'info' | 'warning' | 'danger';
  risk: 'low' | 'medium' | 'high';
  /** `approve` and `deny`. */
  options: GateOption[];
  /** A stranger may be behind it, so "Deny" is selected at first. */
  isDenyFirst?: boolean;
}

/**
 * The three gates below end the run: `run_ended` follows with `waitingFor`. The session's next
 * message resumes it, either as an action-response marker with the gate's id or as plain text.
 */
export interface PermissionRequestEvent {
  type: 'permission_request';
  permissionId: string;
  appId: string;
  scope: string;
  risk: 'low' | 'medium' | 'high';
  title: string;
  description: string;
  targets: string[];
  grantOptions: PermissionGrant[];
}
export type PermissionGrant = 'once' | 'session' | 'always' | 'deny';

export interface InputField {
  id: string;
  label: string;
  type?: string;
  placeholder?: string;
  required?: boolean;
}

/** A question to the user. */
export interface InputRequestEvent {
  type: 'input_request';
  inputId: string;
  appId: string;
  kind: 'single_choice' | 'multi_choice' | 'text' | 'confirm' | 'form';
  title: string;
  description?: string;
  choices?: { id: string; label: string }[];
  fields?: InputField[];
}

export interface PlanStep {
  id: string;
  title: string;
  status: 'pending' | 'active' | 'done' | 'skipped';
  risk?: 'low' | 'medium' | 'high';
  detail?: string;
}

/** A plan to approve, edit or reject. */
export interface PlanEvent {
  type: 'plan';
  planId: string;
  appId: string;
  title: string;
  steps: PlanStep[];
  summary?: string;
}

export type WarningCategory =
  | 'session_save_failed'
  | 'context_overflow_recovery'
  | 'output_tokens_recovery'
  | 'stream_recovery'
  | 'tool_failure_stagnation'
  | 'damaged_session';

export interface WarningEvent {
  type: 'warning';
  category: WarningCategory;
  message: string;
  detail?: string;
}

/** Images were left out of the request: the model sees none, or its provider refuses these. */
export interface ImageOmittedEvent {
  type: 'image_omitted';
  reason: 'model_text_only' | 'refused' | 'cron_blocked';
  model: string;
  provider: string;
  omittedCount: number;
}

/** The agent hands a file to the user. */
export interface FileEvent {
  type: 'file';
  /** An absolute path. */
  filePath: string;
  fileName: string;
  sizeBytes: number;
}

export interface ErrorEvent {
  type: 'error';
  error: string;
  code: EngineErrorCode;
  /** False when retrying is pointless until something outside the run changes. */
  recoverable: boolean;
  recoveryHint?: string;
  /** Seconds until the provider accepts requests again, if it reported that. */
  resetAfterSec?: number;
}

export interface CancelRequestedEvent {
  type: 'run_cancel_requested';
}

/** What the host did to the app, for which it had to end the run. */
export type AppWorkEnd = 'merge' | 'discard' | 'install' | 'delete';

/**
 * Why a run did not complete, as its conversation's next run is told. Whoever aborts a run may give it as
 * the signal's reason; `host` stands for all others, such as a quit, a crash or a sleep.
 */
export type Interruption =
  'user' | 'host' | AppWorkEnd | Exclude<RunEndReason, 'completed' | 'aborted'>;

/** The run is over; the session is saved. */
export interface RunEndedEvent {
  type: 'run_ended';
  reason: RunEndReason;
  /** The run's id, generated by the engine if the caller gave none. */
  runId: string;
  sessionId: string;
  provider: string;
  model: string;
  stats: RunStats;
  /** The complete answer, followed by a `KIVOAGENT_FILE` marker for each file sent to the user. */
  finalText: string;
  /** The gate that the user must answer to resume the run. */
  waitingFor?: { kind: 'permission' | 'input' | 'plan'; id: string };
  /** The session holds this run's progress, and a second try may succeed. */
  resumable: boolean;
  /** Set by the host. */
  endedBy?: AppWorkEnd;
  /** Set by the host: the apps whose files the run has changed, also by going on with earlier work. */
  changedAppIds?: string[];
  /** For the run of a messenger that may hold strangers' text: which files its answer may send. */
  fileLimit?: FileLimit;
  /** Those of the answer's images and links that give nothing away. Loading any other needs the user's wish. */
  harmlessAddresses?: string[];
}

/** Those that are `allowed`, and those that were made in the folder since then. */
export interface FileLimit {
  folder: string;
  since: number;
  allowed: readonly string[];
}

export type KivoAgentEvent =
  | DeltaEvent
  | ThinkingEvent
  | TypingEvent
  | PhaseEvent
  | ToolStartEvent
  | ToolProgressEvent
  | ToolEndEvent
  | RetryEvent
  | UsageEvent
  | ConfirmRequestEvent
  | PermissionRequestEvent
  | InputRequestEvent
  | PlanEvent
  | WarningEvent
  | ImageOmittedEvent
  | FileEvent
  | ErrorEvent
  | CancelRequestedEvent
  | RunEndedEvent;

export type KivoAgentEventType = KivoAgentEvent['type'];
