// What the agent host needs of the program that it runs in.
import type { KivoAgentEvent, LLMToolDefinition, RunRequest } from '@kivostrell/kivoagent';
import type { ChatMessage, ToolInvokeResult } from '../transcript.ts';
import type { Peer } from '../transport/ipc-host.ts';

export interface AgentPeer extends Peer {
  /** Only the shell's frames are trusted. */
  kind: string;
  /** The app whose view holds the frame. */
  appId?: string | undefined;
  isAlive(): boolean;
}

export interface SessionRecord {
  /** The app id, a colon and the name. */
  readonly id: string;
  readonly appId: string;
  readonly name: string;
  /** Who opened it: the shell's agent panel, or the app's own page. */
  readonly owner: 'shell' | 'app';
  /** The files and folders that the user has attached in this session. */
  readonly attachedPaths: ReadonlySet<string>;
}

/** From a download, PDF save or upload, which outlives its tool call and maybe its run. */
export interface BrowserTaskEvent {
  taskId: string;
  auditId: string;
  toolName: string;
  status: 'running' | 'progress' | 'completed' | 'cancelled' | 'failed';
  terminal: boolean;
  detail: string;
  error?: boolean;
  /** Files appear by name, never by path. */
  data: { displayName: string; fileName?: string; [fact: string]: unknown };
}

export interface HostOwnedToolContext {
  sessionId: string;
  appId: string;
  runId: string;
  toolCallId: string;
  signal: AbortSignal;
  /** Session tools are those that the page has registered, and those that the app exports. */
  hasSessionTool(name: string): boolean;
  invokeSessionTool(name: string, args: unknown, timeoutMs?: number): Promise<ToolInvokeResult>;
  emitBrowserTaskEvent(event: BrowserTaskEvent): void;
}

export interface HostOwnedTool {
  def: LLMToolDefinition;
  execute(args: unknown, context: HostOwnedToolContext): Promise<ToolInvokeResult>;
}

export type HostOwnedToolProvider = (
  session: SessionRecord,
  tools: Pick<HostOwnedToolContext, 'hasSessionTool'>,
) => HostOwnedTool[] | Promise<HostOwnedTool[]>;

type SessionRunRequest = Pick<
  RunRequest,
  'runId' | 'runContext' | 'signal' | 'locale' | 'earlierMessages'
> & {
  text: string;
  images: Exclude<RunRequest['message'], string>;
  systemPrompt: string | undefined;
  /** The user has attached files to this message. */
  hasUploads: boolean;
};

export interface AgentHostOptions {
  /** Throws if the app's own page may not use an agent. */
  checkAccess(appId: string, owner: SessionRecord['owner']): void | Promise<void>;
  run(session: SessionRecord, request: SessionRunRequest): AsyncIterable<KivoAgentEvent>;
  listHostTools: HostOwnedToolProvider;
  /** The tools that an app's manifest exports. The engine offers these to the model by itself. */
  exportedTools: {
    has(appId: string, name: string): boolean;
    invoke(
      appId: string,
      name: string,
      args: unknown,
      signal: AbortSignal,
    ): Promise<ToolInvokeResult>;
  };
  transcripts: {
    load(session: SessionRecord): readonly ChatMessage[];
    save(session: SessionRecord, messages: readonly ChatMessage[]): void;
  };
  toolTimeoutMs: number;
  windowSize: number;
  stallTimeoutMs: number;
}
