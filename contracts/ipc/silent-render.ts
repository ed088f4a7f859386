// Runs an app in a hidden page for a moment, to find out whether it starts without errors.
import type { ErrorSample } from '../log-events.ts';
import type { Failure } from './index.ts';
import { call } from './rows.ts';

/** `timeout` also covers a failed load, and `kill` a crash. `load_failed`: there is no entry page. */
export type SilentRenderOutcome = 'ready' | 'timeout' | 'kill' | 'load_failed';

export interface SilentRenderError {
  kind: ErrorSample['kind'] | 'load_failed';
  message: string;
  stack?: string;
  source?: string;
  line?: number;
  column?: number;
  ts: string;
  directive?: string;
  blockedURL?: string;
}

export interface SilentRenderConsole {
  level: 'log' | 'info' | 'warn' | 'error';
  text: string;
  ts: string;
}

export interface SilentRenderResult {
  renderStartTs: string;
  errorCount: number;
  /** The outcome is `timeout` or `kill`; the last error then sums up the render. */
  killed: boolean;
  outcome: SilentRenderOutcome;
  durationMs: number;
  errors: SilentRenderError[];
  console: SilentRenderConsole[];
}

export type CapturedError = ErrorSample & { source?: string; ts?: string };

export interface SilentRenderCalls {
  /** Fails while the flag `SILENT_COMPILE_LOOP` is off. */
  'silent-render:run': (
    appId: string,
    timeoutMs?: number,
  ) => { ok: true; result: SilentRenderResult } | Failure;
}

/** From the capture script in a hidden page. */
export interface SilentRenderSends {
  'silent-render:ready': (detail: { reason: string; elapsedMs: number }) => void;
  'silent-render:timeout': (detail: { reason: string; elapsedMs: number }) => void;
  'silent-render:error': (error: CapturedError) => void;
  'silent-render:console': (entry: Partial<SilentRenderConsole>) => void;
}

declare module './index.ts' {
  interface Calls extends SilentRenderCalls {}
  interface Sends extends SilentRenderSends {}
}

export const silentRenderApi = { silentRenderRun: call('silent-render:run') };
