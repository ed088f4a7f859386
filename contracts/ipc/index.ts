// Every channel between the pages and the main process. Each family has a file of its own beside
// this one and joins here with one line.
import type { AgentFileCalls } from './agent-files.ts';
import type { AnalyticsCalls } from './analytics.ts';
import type { AppFileCalls, AppFilePushes } from './app-files.ts';
import type { BranchCalls } from './branch.ts';
import type { CommandApprovalCalls, CommandApprovalPushes } from './command-approval.ts';
import type { EngineCalls, EnginePushes } from './engine.ts';
import type { HostServiceCalls } from './host-services.ts';
import type { LogCalls, LogPushes, LogSends } from './logs.ts';
import type { ModelRouteCalls, ModelRoutePushes } from './model-route.ts';
import type { SecretCalls } from './secrets.ts';
import type { ShellWindowCalls, ShellWindowPushes, ShellWindowSends } from './shell-window.ts';
import type { UploadCalls } from './uploads.ts';

/** Requests of a page that the main process answers. The value is the whole reply on the wire. */
export interface Calls
  extends ShellWindowCalls,
    AgentFileCalls,
    AnalyticsCalls,
    AppFileCalls,
    BranchCalls,
    CommandApprovalCalls,
    EngineCalls,
    HostServiceCalls,
    LogCalls,
    ModelRouteCalls,
    SecretCalls,
    UploadCalls {}

/** One-way messages from a page to the main process. */
export interface Sends extends ShellWindowSends, LogSends {}

/** What the main process sends to the shell unasked: channel and payload. */
export interface Pushes
  extends ShellWindowPushes,
    AppFilePushes,
    CommandApprovalPushes,
    EnginePushes,
    LogPushes,
    ModelRoutePushes {}

/** The failed half of most replies. */
export interface Failure {
  ok: false;
  error: string;
}
