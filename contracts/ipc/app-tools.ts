// Calls of the tools that apps export, the user's consent to them, and the health of their servers.
import type { McpProviderLite } from '../mcp-export/declaration-lite.ts';
import type { ToolKind } from '../mcp-export/provider.ts';
import type { Failure } from './index.ts';
import type { IpcEnvelope } from './mcp-envelope.ts';
import { call, on } from './rows.ts';

export interface ToolCallError {
  code:
    | 'E_PARAM'
    | 'E_TIMEOUT'
    | 'E_DENIED'
    | 'E_APP_BROKEN'
    | 'E_HANDLER_THROW'
    | 'E_SCHEMA_MISMATCH'
    | 'E_APP_NOT_FOUND'
    | 'E_ABORTED';
  message: string;
  retryable: boolean;
  /** `handler` is the app's own code. */
  origin: 'engine' | 'desktop' | 'handler';
}

export type ToolCallFailure = { ok: false; error: ToolCallError };
export type ToolCallResult = { ok: true; result: unknown } | ToolCallFailure;

export interface ToolCallRequest extends IpcEnvelope {
  channel: 'tool:call';
  app_id: string;
  tool_name: string;
  args?: Record<string, unknown>;
  timeout_ms?: number;
  /** Listen on `mcp:tool:stream:<id>` and `mcp:tool:stream:end:<id>` before sending the request. */
  options?: { stream?: boolean };
}

export type ToolCallOutcome = ToolCallResult | { ok: true; streaming: true };
export type ToolCallResponse = IpcEnvelope & { channel: 'tool:call:response' } & ToolCallOutcome;

export interface ToolCallStreamChunk extends Omit<IpcEnvelope, 'ts'> {
  channel: 'tool:call:stream';
  seq: number;
  data: unknown;
}

export interface ToolCallStreamEnd extends Omit<IpcEnvelope, 'ts'> {
  channel: 'tool:call:stream:end';
  done: true;
  error?: ToolCallError;
}

export interface ServerEnsureReadyRequest extends IpcEnvelope {
  channel: 'server:ensure_ready';
  app_id: string;
}

export interface ServerEnsureReadyResponse extends IpcEnvelope {
  channel: 'server:ensure_ready:response';
  app_id: string;
  state: 'ready' | 'failed';
  warmup_ms?: number;
  error?: ToolCallError;
}

export interface SandboxHeartbeatEvent {
  appId: string;
  state: 'alive' | 'recovering' | 'dead';
  ts: number;
  pid?: number | undefined;
  /** The call that a `recovering` event concerns; without it, every call of the app. */
  invokeId?: string | undefined;
  lastSeen?: number | undefined;
  reason?: string;
}

export interface ConfirmRequestLite {
  toolUseId: string;
  appId: string;
  toolName: string;
  /** `read` is asked only for another app's page. */
  kind: ToolKind;
  argsSummary?: string;
  retryToken?: string;
  /** `chat` is asked in a dialog, anything else in a banner. */
  op?: 'chat' | 'app-chat';
  /** Who wants to call the tool, unless it is the agent. */
  caller?: { kind: 'app'; appId: string } | { kind: 'outside' };
}

export interface InlineConfirmRequestEnvelope extends ConfirmRequestLite {
  requestId: string;
}

export const CONFIRM_OUTCOMES = ['approved', 'rejected', 'timeout'] as const;

export interface ConfirmDecisionLite {
  outcome: (typeof CONFIRM_OUTCOMES)[number];
  retryToken?: string;
  reason?: string;
}

export interface InlineConfirmReply extends ConfirmDecisionLite {
  requestId: string;
  /** Extends an approval to the same caller's later calls of this tool. */
  remember?: 'session' | 'always';
}

/** The first outside client of an app's public tools is waiting to be let in. */
export interface ExposureRequest {
  appId: string;
  appName: string;
  externalClientHint?: string;
  providers: McpProviderLite[];
}

export type PageToolReply = { invokeId: string } & (
  | { result: unknown }
  | { error: { message: string } }
);

export interface AppToolsCalls {
  'mcp:tool:call': (request: ToolCallRequest) => ToolCallResponse;
  'mcp:server:ensure_ready': (request: ServerEnsureReadyRequest) => ServerEnsureReadyResponse;
  'kivoagent:mcp:probe-sandbox': (request: {
    appId: string;
  }) => { ok: true; event: SandboxHeartbeatEvent } | Failure;
  /** For a shell page that has just loaded and missed their pushes. */
  'kivoagent:mcp:inline-confirm-pending': () => InlineConfirmRequestEnvelope[];
  'kivoagent:mcp:inline-confirm-reply': (reply: InlineConfirmReply) => { ok: true } | Failure;
  'kivoagent:mcp:exposure-reply': (appId: string, isApproved: boolean) => void;
}

export interface AppToolsSends {
  /** Ends one of the sender's streams. The tool itself runs on. */
  'mcp:tool:abort': (request: { id: string }) => void;
  /** From a framed page, for a call that it got under the same id. */
  'kivostrell:agent:invoke-tool:reply': (reply: PageToolReply) => void;
}

export interface AppToolsPushes {
  'kivoagent:mcp:inline-confirm-request': InlineConfirmRequestEnvelope;
  'kivoagent:mcp:inline-confirm-dismiss': { requestId: string };
  'kivoagent:mcp:sandbox-heartbeat': SandboxHeartbeatEvent;
  'kivoagent:mcp:exposure-request': ExposureRequest;
}

declare module './index.ts' {
  interface Calls extends AppToolsCalls {}
  interface Sends extends AppToolsSends {}
  interface Pushes extends AppToolsPushes {}
}

export const appToolsApi = {
  mcpProbeSandbox: call('kivoagent:mcp:probe-sandbox'),
  onMcpSandboxHeartbeat: on('kivoagent:mcp:sandbox-heartbeat'),
  mcpInlineConfirmPending: call('kivoagent:mcp:inline-confirm-pending'),
  mcpInlineConfirmReply: call('kivoagent:mcp:inline-confirm-reply'),
  onMcpInlineConfirmRequest: on('kivoagent:mcp:inline-confirm-request'),
  onMcpInlineConfirmDismiss: on('kivoagent:mcp:inline-confirm-dismiss'),
  mcpExposureReply: call('kivoagent:mcp:exposure-reply'),
  onMcpExposureRequest: on('kivoagent:mcp:exposure-request'),
};
