// What the main process sends into an app page, and what the page sees of it.
import type { BrowserTabEvent } from '../browser/tabs.ts';

type JsonRecord = Record<string, unknown>;

/** The shell's theme: `mode`, and colours such as `bgPage`, `txtPrimary` and `accent`. */
interface PageTheme {
  mode: 'dark' | 'light';
  [color: string]: string;
}

/** Sent after each load. A later one overwrites only the fields that it carries. */
interface PageInit {
  manifest?: object | undefined;
  manifestV2?: object | undefined;
  rawManifest?: object | undefined;
  locale?: string | undefined;
  theme?: object | null | undefined;
  filesDir?: string | undefined;
}

/** The result of `getContext()`, and the detail of the page event "kivostrell:init". */
export interface PageContext {
  theme: PageTheme | null;
  manifest: JsonRecord | undefined;
  manifestV2: JsonRecord | null;
  rawManifest: JsonRecord | undefined;
  device: 'desktop';
  capabilities: string[];
  locale: string | undefined;
  launchParams: null;
  /** These four name the same folder. */
  filesDir: string | undefined;
  dataDir: string | undefined;
  workDir: string | undefined;
  cwd: string | undefined;
}

export interface WakeEvent {
  eventId: string;
  appId: string;
  source: 'notification' | 'job' | 'shortcut' | 'file_change' | 'agent_push' | 'manual';
  /** For example "notification.click" or "background.due". */
  reason: string;
  payload: unknown;
  jobIdentity: { lane: string; sourceEventId: string; idempotencyKey: string };
  /** Of the decision that admitted the wake. */
  decisionId: string;
  runId: string;
  jobId?: string;
  chainId?: string;
  createdAt: string;
}

export interface StreamEvent {
  threadId: string;
  type:
    | 'stdout'
    | 'stderr'
    | 'exit'
    | 'spawn_error'
    | 'stdin_error'
    | 'kill_started'
    | 'kill_result'
    | 'kill_failed';
  /** Increases within a thread; the same for a live event and its replay. */
  seq?: number;
  end: boolean;
  [detail: string]: unknown;
}

type SocketData = { type: 'text'; data: string } | { type: 'binary'; data: Uint8Array };

/** The events of `kivo:event`. Pages get them as the window event "kivostrell:event". */
export interface PageEvents {
  /** Updates the context and becomes "kivostrell:locale" instead. */
  'system.localeChanged': string;
  'system:wake': WakeEvent;
  'bgTask:tick': { taskId: string };
  'agent:push': unknown;
  'a2a:event': JsonRecord;
  'process:stream': StreamEvent;
  'host.process.daemon.ready': { daemonId: string; ok: boolean; outcome?: string; error?: string };
  'host.process.daemon.exit': { daemonId: string; code: number | null; signal: string | null };
  'ws:open': { channel: string };
  'ws:message': { channel: string } & SocketData;
  'ws:error': { channel: string; error: string };
  'ws:close': { channel: string; code: number; reason: string };
  'ws:listen:connection': { port: number; connId: string; remoteAddr: string; origin?: string };
  'ws:listen:message': { port: number; connId: string } & SocketData;
  'ws:listen:close': { port: number; connId: string; code: number; reason: string };
  'ws:listen:error': { port: number; connId?: string; error: string };
}

/** Channels from the main process to an app page. */
export interface PageMessages {
  'kivo:init': PageInit;
  'kivo:theme': object | null;
  /** One of `PageEvents`, or any event that the shell sends. */
  'kivo:event': { event: string; data?: unknown };
  'kivo:storage-init': JsonRecord;
  /** To a framed page: whether the user can see it. */
  'kivo:visibility': { visible: boolean };
  /** To a framed page: load again, and keep what the user has typed. */
  'kivo:reload': null;
  /** To a framed page: report what the user has typed. */
  'kivo:read-state': null;
  /** To a framed page that has loaded: what the user has typed meanwhile. Null if they have left it. */
  'kivo:typed': string | null;
  'kivo:browser-tab-event': BrowserTabEvent;
  'feishu:event': JsonRecord;
  'feishu:status': JsonRecord;
  'kivostrell:agent:invoke-tool': { invokeId: string; name: string; args: unknown };
  'kivostrell.agent': JsonRecord;
}
