import type { FeatureFlags } from '../feature-flags.ts';
import type {
  AppHealth,
  ErrorSample,
  FeedbackEvent,
  HealthChangeEvent,
  LifecycleEvent,
  ViolationEntry,
} from '../log-events.ts';
import type { Failure } from './index.ts';
import { call, on, send } from './rows.ts';

type Ok = { ok: true } | Failure;

/** The writing channels also answer `ok` while the logs are off. */
export interface LogCalls {
  'log:lifecycle': (appId: string, event: LifecycleEvent) => Ok;
  'log:feedback': (appId: string, event: FeedbackEvent) => Ok;
  'log:runtime-error': (appId: string, sample: ErrorSample) => Ok;
  'log:violations': (appId: string, contentHash: string, violations: ViolationEntry[]) => Ok;
  /** Writes the folded errors now. */
  'log:flush-errors': () => Ok;
  'log:app-rev': (appId: string) => number;
  /** Null for an app without a snapshot. */
  'app-health:read': (appId: string) => AppHealth | null;
  'flags:get': () => FeatureFlags;
  /** Sends one report to the makers' service, its texts redacted. */
  'diagnostic:upload': (report: DiagnosticReport) => DiagnosticUploadReply;
}

export interface DiagnosticReport {
  appId: string;
  code: string;
  message: string;
  diagnostic: string;
}

export type DiagnosticUploadReply =
  { ok: true; status: number; reportId?: string } | { ok: false; status?: number; error: string };

export interface LogSends {
  'log:console-capture': (level: string, args: unknown[]) => void;
  /** From an app's own view: an error that its page didn't catch. */
  'log:page-error': (sample: ErrorSample) => void;
}

export interface LogPushes {
  'kivo:app-health-changed': HealthChangeEvent;
}

declare module './index.ts' {
  interface Calls extends LogCalls {}
  interface Sends extends LogSends {}
  interface Pushes extends LogPushes {}
}

export const logsApi = {
  logLifecycle: call('log:lifecycle'),
  logFeedback: call('log:feedback'),
  logRuntimeError: call('log:runtime-error'),
  logViolations: call('log:violations'),
  logFlushErrors: call('log:flush-errors'),
  logAppRev: call('log:app-rev'),
  logConsoleCapture: send('log:console-capture'),
  appHealthRead: call('app-health:read'),
  onAppHealthChanged: on('kivo:app-health-changed'),
  flagsGet: call('flags:get'),
  diagnosticUpload: call('diagnostic:upload'),
};
