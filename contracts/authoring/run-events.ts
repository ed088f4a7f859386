// The numbered events that an authoring run streams to the chat page.
import type { DeliveryLedger, GateCounts, GateOutcome, LedgerStatus } from './delivery-ledger.ts';
import type { ProgressEvent } from './progress.ts';

export const SSE_SCHEMA_VERSION = 1;
/** The `recoverableReason` of a run whose server died. */
export const SERVER_RESTARTED_REASON = 'sdk_iframe_server_restarted';

type Fields = Record<string, unknown>;

export interface PreviewCandidate {
  appId: string;
  entry: 'index.html';
}

export interface FixHint {
  /** Only shown to the user; nothing runs it. */
  autoFixAction?: string;
  manualFixCmd?: string;
}

/** The payload of each event, by its name. */
export interface RunEventPayloads {
  /** `model` is "orchestrator" for an orchestrator run. */
  cli_session: {
    model: string | null;
    sessionId?: string | null;
    cwd?: string | null;
    permissionMode?: string;
  };
  /** A text that ends in a newline closes a line of the timeline. */
  cli_text: {
    text: string;
    /** The line is a step of the run, not the agent's words. */
    isStep?: boolean;
  };
  cli_thinking: { text: string };
  cli_tool_use: { id: string; name: string; input: Fields };
  cli_tool_result: { id: string; content: string; isError: boolean };
  /** For a failure, `message` or `reason` goes into the run record. */
  cli_done: {
    isError: boolean;
    resultText: string;
    ok?: boolean;
    recoverable?: boolean;
    message?: string;
    reason?: string;
  } & Fields;
  preview_candidate: PreviewCandidate;
  app_preview_ready: PreviewCandidate;
  app_branch_event: {
    type: `create_branch_promote_${'started' | 'completed' | 'failed'}`;
    appId?: string;
    stage?: string;
    error?: string;
  } & Fields;
  live_input_consumed: { clientInputId: string };
  live_input_dropped: { clientInputId: string | null; reason: 'stream_closed' };
  /** One message of the coding agent. */
  message: { type: string } & Fields;
  /** One workflow event of the command-line tool, unchanged. */
  kivostrell_event: object;
  delivery_event: {
    gate: string;
    state: GateOutcome;
    reason: string | null;
    ledgerStatus: LedgerStatus;
    counts?: GateCounts;
    gates?: DeliveryLedger['gates'];
  } & FixHint &
    Fields;
  progress_event: ProgressEvent & { appId?: string | undefined; label?: string | undefined };
  health_event: { kind: string } & Fields;
  plan_event: { type: string; planId?: string; plan?: { planId?: string } & Fields } & Fields;
  plan_waiting: { planId?: string | null } & Fields;
  todo_event: { type: string } & Fields;
  capability_plan_event: { type: `capability_plan_${'passed' | 'failed'}`; checks: object[] };
  evidence_event: { type: 'evidence_capsule'; status: 'passed' | 'failed'; evidenceRef?: string };
  done: { ok: boolean; planOnly?: boolean; chatOnly?: boolean; planId?: string | null } & Fields;
  error: { message: string; reason?: string; recoverable?: boolean } & Fields;
  aborted: { reason: string };
  /** Ends the replay of a run whose server died. */
  recoverable: {
    kind: 'authoring_run_recoverable';
    runtimeMode: 'cli' | 'sdk';
    status: 'failed_recoverable';
    reason: string;
    message: string;
  };
}

export type RunEventName = keyof RunEventPayloads;

/** Added to every payload. A payload's own `runId` or `appId` wins. */
interface RunEventEnvelope {
  runId: string;
  appId?: string;
  schemaVersion: number;
  /** 1, 2, 3 … within the run; also the `id` of the frame. */
  sseSeq: number;
}

/** An event as its producer writes it. */
export type RunEventDraft = {
  [Name in RunEventName]: { event: Name; data: RunEventPayloads[Name] };
}[RunEventName];

/** An event as a reader receives it. */
export type RunEvent = {
  [Name in RunEventName]: { event: Name; data: RunEventPayloads[Name] & RunEventEnvelope };
}[RunEventName];

export function isEndEvent({ event, data }: { event: string; data: object }): boolean {
  if (event === 'error') return !('recoverable' in data && data.recoverable);
  return event === 'done' || event === 'cli_done' || event === 'aborted';
}

export function formatRunEvent({ event, data }: RunEvent): string {
  return `id: ${data.sseSeq}\nevent: ${event}\ndata: ${JSON.stringify(data)}\n\n`;
}

/** Yields the events of a response until it ends. A frame cut off by a lost connection is dropped. */
export async function* readRunEvents(response: Response): AsyncGenerator<RunEvent> {
  let pending = '';
  for await (const chunk of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
    const frames = (pending + chunk).split('\n\n');
    pending = frames.pop() ?? '';
    for (const frame of frames) {
      const [, event, data] = /event: (\S+)\ndata: (.*)$/s.exec(frame) ?? [];
      if (data) yield { event, data: JSON.parse(data) } as RunEvent;
    }
  }
}
