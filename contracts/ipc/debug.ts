// The debug API for live apps, and the automatic repair of apps that keep failing.
import type { CheckOptions, CheckResult } from '../debug/check.ts';
import type { DebugFailure } from '../debug/error-codes.ts';
import type { InspectError, InspectOptions, InspectResult } from '../debug/inspect.ts';
import type { PreviewOptions, PreviewResult } from '../debug/preview.ts';
import type { FetchedRef, FetchRefOptions, RunSummary } from '../debug/refs.ts';
import type { DocError, DocOptions, DocResult } from '../debug/rule-docs.ts';
import type { SimulateRequest, SimulateResult } from '../debug/simulate.ts';
import type { ErrorSample } from '../log-events.ts';
import { call, on } from './rows.ts';

export interface DebugSessionRequest {
  action: 'create' | 'close' | 'list' | 'prune';
  runId?: string;
  olderThanMs?: number;
}

export type DebugSessionReply = { ok: true } & (
  | { runId: string }
  | { closed: string; existed: boolean }
  | { runs: RunSummary[] }
  | { deleted: string[] }
);

export interface DebugBaselineRequest {
  action: 'reset' | 'list';
  runId?: string;
}

export type DebugBaselineReply = { ok: true } & (
  | { reset: boolean; runId: string }
  | { baselines: Omit<RunSummary, 'baseline'>[] }
);

export interface DebugTriggerPayload {
  appId: string;
  /** The app's trigger number within the current clock hour. */
  attempt: number;
  error: {
    signature: string;
    message: string;
    kind: ErrorSample['kind'];
    count: number;
    first_seen: string;
    last_seen: string;
    url?: string;
    line?: number;
    stack?: string;
  };
}

export interface DebugCalls {
  'debug:check': (appId: string, options: CheckOptions) => CheckResult | DebugFailure;
  'debug:preview': (appId: string, options: PreviewOptions) => PreviewResult | DebugFailure;
  'debug:inspect': (
    appId: string,
    options: InspectOptions,
  ) => InspectResult | InspectError | DebugFailure;
  'debug:doc': (options: DocOptions) => DocResult | DocError | DebugFailure;
  'debug:simulate': (appId: string, request: SimulateRequest) => SimulateResult | DebugFailure;
  'debug:fetch_ref': (
    runId: string,
    refId: string,
    options?: FetchRefOptions,
  ) => FetchedRef | DebugFailure;
  'debug:session': (request: DebugSessionRequest) => DebugSessionReply | DebugFailure;
  'debug:baseline': (request: DebugBaselineRequest) => DebugBaselineReply | DebugFailure;
  /** Frees the repair slot that a trigger took. */
  'repair:mark-completed': (
    appId: string,
    signature: string,
    outcome: 'resolved' | 'failed',
  ) => { ok: true };
}

export interface DebugPushes {
  'kivo:debug-trigger': DebugTriggerPayload;
}

declare module './index.ts' {
  interface Calls extends DebugCalls {}
  interface Pushes extends DebugPushes {}
}

export const debugApi = {
  debugCheck: call('debug:check'),
  debugPreview: call('debug:preview'),
  debugInspect: call('debug:inspect'),
  debugDoc: call('debug:doc'),
  debugSimulate: call('debug:simulate'),
  debugFetchRef: call('debug:fetch_ref'),
  debugSession: call('debug:session'),
  debugBaseline: call('debug:baseline'),
  repairMarkCompleted: call('repair:mark-completed'),
  onDebugTrigger: on('kivo:debug-trigger'),
};
