// The authoring server's addresses and the bodies of its general routes.
import type { DeliveryLedger, LedgerTransition } from './delivery-ledger.ts';
import type { AuthoringRunRecord } from './run-record.ts';

export const SERVER_NAME = 'desktop-sdk-iframe';
/** The chat page and `/api/` answer only under this host name. */
export const API_HOSTNAME = '127.0.0.1';
export const SHELL_ORIGIN = 'https://desktop.kivoshell.localhost';
/**
 * The shell page's origin as the browser reports it; the second one in older browser profiles. No
 * other page may call or frame the server.
 */
export const SHELL_ORIGINS: readonly string[] = [SHELL_ORIGIN, 'https://desktop.kivoshell.invalid'];

/** `own` is our coding agent, which calls the provider directly. */
export type AgentKind = 'own' | 'outside';

export const IDENTITY_FIELDS = [
  'discoveryPath',
  'appDataRoot',
  'stagingRoot',
  'kivostrellRoot',
  'kivostrellCli',
  'serverDir',
  'requireBase',
] as const;

/** The folders and programs that a server was started for. */
export type SdkIframeServerIdentity = Record<(typeof IDENTITY_FIELDS)[number], string>;

/** `GET /api/health` */
export interface SdkIframeHealth extends SdkIframeServerIdentity {
  ok: true;
  name: typeof SERVER_NAME;
  pid: number;
  agent: AgentKind;
  dev_instance: boolean;
  instance_id: string | null;
  manifest_path: string | null;
}

export interface SdkIframeServerInfo {
  /** `http://127.0.0.1:<port>`, which is also the address of the chat page. */
  url: string;
  /** Made at each start of the server. Never log it, or hand it to a preview or an agent. */
  token: string;
  agent: AgentKind;
}

export type ServerAccess = Pick<SdkIframeServerInfo, 'url' | 'token'>;

/** The header that every request to `/api/` needs. */
export const bearerHeader = (token: string) => ({ Authorization: `Bearer ${token}` });

/** `POST /api/upload?appId&name` with the file's bytes as the body. */
export interface UploadReply {
  ok: true;
  path: string;
}

/** `GET /api/apps` */
export interface DraftListReply {
  apps: { id: string; manifest: unknown }[];
}

/** `GET /api/chat/state?appId&runId` */
export type RunStateReply = { schemaVersion: number; authoringRun: AuthoringRunRecord | null } & (
  | { source: 'live'; ledger: DeliveryLedger }
  | { source: 'jsonl' | 'authoring-run'; transitions: LedgerTransition[] }
);

/** `POST /api/chat/:runId/input`. The acknowledgement is the event `live_input_consumed`. */
export interface LiveInputRequest {
  prompt: string;
  /** As in `RunRequest`. */
  hasPastedText?: boolean;
  clientInputId?: string;
}

export interface LiveInputReply {
  schemaVersion: number;
  ok: boolean;
  clientInputId: string | null;
  mode?: 'orchestrator';
}

/** `POST /api/chat/:runId/abort` */
export interface AbortReply {
  schemaVersion: number;
  ok: true;
  aborted: boolean;
}

/** Where a reader resumes a run. `/api/chat/…` serves the same stream. */
export function runEventsPath(runId: string, appId: string, afterSeq = 0): string {
  return `/api/cli-chat/${runId}/events?${new URLSearchParams({ after: `${afterSeq}`, appId })}`;
}
