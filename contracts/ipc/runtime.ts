// Background work as the shell meets it: approving tools for scheduled runs, notifications of the
// agent's scripts, and the choice of the main chat's runtime.
import type { CronPreauthFingerprint } from '../mcp-export/install-check.ts';
import type { ToolKind } from '../mcp-export/provider.ts';
import type { Failure } from './index.ts';
import { call, on } from './rows.ts';

export const MAX_SIDE_EFFECT_TAG_LENGTH = 200;

export type CronPreauthErrorCode =
  | 'INVALID_INPUT'
  | 'SIDE_EFFECT_TAG_INVALID'
  | 'SIDECAR_MISSING'
  | 'SIDECAR_PARSE_FAILED'
  | 'CODEGEN_SLOT_MISSING'
  | 'TOOL_NOT_FOUND';

export type CronPreauthFailure = {
  ok: false;
  error: { code: CronPreauthErrorCode; message: string };
};
export type ComputeResult = { ok: true; fingerprint: CronPreauthFingerprint } | CronPreauthFailure;

/** An app asks that its scheduled runs may call one of its tools unattended. */
export interface PreauthRequest {
  requestId: string;
  /** The user has allowed the tool before, and its declaration has changed since. */
  isRenewal: boolean;
  appId: string;
  appName: string;
  tool: { name: string; description?: string | undefined; kind?: ToolKind | undefined };
  inputSchemaPreview?: unknown;
}

export interface HookNotification {
  title: string;
  body: string;
  receivedAt: number;
}

export type MainChatRuntimeId = 'kivoagent' | 'claude-agent-sdk';

export interface MainChatRuntimeDescriptor {
  id: MainChatRuntimeId;
  label: string;
  status: 'available' | 'experimental' | 'unavailable';
  capabilities: string[];
}

export interface MainChatRuntimeRegistryState {
  active: MainChatRuntimeId;
  runtimes: MainChatRuntimeDescriptor[];
}

type RegistryReply = { ok: true; data: MainChatRuntimeRegistryState } | Failure;

export interface RuntimeCalls {
  /** Also records the fingerprint as approved by the user. */
  'kivoagent:cron:compute-fingerprint': (request: {
    appId: string;
    toolName: string;
    sideEffectTag: string;
  }) => ComputeResult;
  /** Without a fingerprint, the user has cancelled. */
  'kivoagent:cron:preauth-reply': (requestId: string, fingerprint?: CronPreauthFingerprint) => void;
  /** For a shell page that has just loaded and missed their push. */
  'kivoagent:cron:preauth-pending': () => PreauthRequest[];
  'main-chat-runtime:get-state': () => RegistryReply;
  'main-chat-runtime:set-active': (id: MainChatRuntimeId) => RegistryReply;
}

export interface RuntimePushes {
  /** All open requests, oldest first. */
  'kivoagent:cron:preauth-requests': PreauthRequest[];
  'kivo:cron-completed': HookNotification;
}

declare module './index.ts' {
  interface Calls extends RuntimeCalls {}
  interface Pushes extends RuntimePushes {}
}

export const runtimeApi = {
  cronComputeFingerprint: call('kivoagent:cron:compute-fingerprint'),
  cronPreauthReply: call('kivoagent:cron:preauth-reply'),
  cronPreauthPending: call('kivoagent:cron:preauth-pending'),
  onCronPreauthRequests: on('kivoagent:cron:preauth-requests'),
  onCronCompleted: on('kivo:cron-completed'),
  mainChatRuntime: {
    getState: call('main-chat-runtime:get-state'),
    setActive: call('main-chat-runtime:set-active'),
  },
};
