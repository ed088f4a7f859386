import type {
  HistoryMessage,
  KivoAgentEvent,
  SessionEntry,
  SyntheticToolTurn,
  SyntheticToolTurnReply,
} from '@kivostrell/kivoagent';
import type { Interruption } from '@kivostrell/kivoagent/events';
import type { UiEngineStatus } from '../engine/status.ts';
import type { DesktopLLMContentBlock, KivoAgentOp } from '../engine/vocabulary.ts';
import type { Locale } from '../texts/translator.ts';
import type { Failure } from './index.ts';
import { call, on } from './rows.ts';

/** The model route that an engine starts with. */
export interface StartConfig {
  provider: string;
  /** May be empty: local servers need none, and the environment may hold one. */
  apiKey: string;
  model: string;
  baseUrl?: string;
  /** `anthropic`, `openai-chat` or `openai-responses`. */
  protocol?: string;
  /** The request path below the base address. */
  endpointPath?: string;
}

/** The model route set by environment variables. Its key stays in the main process. */
export interface PublicEnvModelConfig extends Omit<StartConfig, 'apiKey'> {
  hasApiKey: boolean;
}

export interface ModelListRequest {
  baseUrl: string;
  apiKey: string;
  /** Use the Anthropic protocol for this request. */
  isAnthropic: boolean;
  /** The model list's location, from the provider catalog. */
  modelsUrl?: string;
}

export interface RuntimeMetadata {
  provider: string;
  model: string;
  /** The context size at which the engine compacts the conversation. */
  maxContextTokens: number;
  /** The model's own context window. */
  modelContextTokens: number;
  maxOutputTokens: number;
}

/** `resume` continues the work of an interrupted run; `repair` fixes what a run has delivered. */
export type ChatRunKind = 'request' | 'resume' | 'repair';

export interface KivoAgentRunRequest {
  kind?: ChatRunKind;
  /** No pane shows the run, so it must not wait for the user. */
  isUnattended?: boolean;
  message: string | DesktopLLMContentBlock[];
  /** An app has written the message or part of it, or others may have had a say in it. */
  holdsAppText?: boolean;
  /** The parts of the message that the user has pasted, so that others may have written them. */
  pastedTexts?: string[];
  /** It may have waited for another run, or for a model. */
  writtenAt?: number | undefined;
  /** `main-chat` for the main chat. */
  appId: string;
  op: KivoAgentOp;
  /** The chat bucket that gets the run's messages. */
  routeAgentId?: string;
  runId?: string;
  locale: Locale;
  runContext?: unknown;
}

/** An event's routing, taken from the run request and not from the engine's own record. */
export interface EngineEventRoute {
  runId: string | null;
  routeAgentId: string | null;
  routeAppId: string;
  routeOp: KivoAgentOp;
}

interface EventTags extends EngineEventRoute {
  /** The event's sequence number in its run, from 1. */
  seq: number;
}

export type RoutedAgentEvent = Routed<KivoAgentEvent>;
type Routed<E> = E extends KivoAgentEvent ? Omit<E, keyof EventTags> & EventTags : never;

type Ok = { ok: true } | Failure;

export interface EngineCalls {
  'kivoagent:start': (config: StartConfig) => Ok;
  'kivoagent:get-env-model-config': () => PublicEnvModelConfig | null;
  'kivoagent:configure': (patch: Partial<StartConfig>) => Ok;
  'kivoagent:set-config': (patch: Partial<StartConfig>) => Ok;
  'kivoagent:get-runtime-metadata': () => RuntimeMetadata | null;
  'kivoagent:get-status': () => UiEngineStatus;
  /** Ids of the models that suit a chat with tools; empty when the provider gives none. */
  'kivoagent:fetch-models': (request: ModelListRequest) => string[];

  /** Resolves when the run is over; rejects when it could not start or broke off. */
  'kivoagent:run': (request: KivoAgentRunRequest) => { isOver: boolean };
  /**
   * For a page that was reloaded: replays the run from its first event, then resolves as
   * `kivoagent:run` does. It fails when the run is not known any more.
   */
  'kivoagent:rejoin-run': (runId: string) => { isOver: boolean };
  /** Aborts the calling frame's run. The conversation's next run is told the cause. */
  'kivoagent:abort': (cause?: Interruption) => void;
  'kivoagent:confirm-action': (toolCallId: string, approved: boolean) => Ok;
  /**
   * Tells the active session's next run that the user does not want the interrupted one any more.
   * With `dropsWork`, what that one had changed is dropped too.
   */
  'kivoagent:give-up-run': (appId: string, dropsWork: boolean) => Ok;
  /** Whether its conversation has changed apps in a run that was interrupted. */
  'kivoagent:has-interrupted-work': (appId: string) => boolean;

  'kivoagent:get-history': (appId: string) => unknown;
  'kivoagent:clear-session': (appId: string) => Ok;
  'kivoagent:session-list': (appId: string) => {
    sessions: SessionEntry[];
    activeSessionId: string | null;
  };
  'kivoagent:session-history': (
    appId: string,
    sessionId: string,
  ) => { ok: true; messages: HistoryMessage[] } | (Failure & { messages: [] });
  /** The new session is the active one. */
  'kivoagent:session-create': (
    appId: string,
    title?: string,
  ) => { ok: true; sessionId: string } | Failure;
  'kivoagent:session-switch': (appId: string, sessionId: string) => Ok;
  'kivoagent:session-rename': (appId: string, sessionId: string, title: string) => Ok;
  'kivoagent:session-archive': (appId: string, sessionId: string) => Ok;
  'kivoagent:session-delete': (appId: string, sessionId: string) => Ok;
  /** Records in a session, as a tool call with its result, what happened outside of any run. */
  'kivoagent:inject-synthetic-tool-turn': (
    ownerAppId: string,
    sessionId: string,
    turn: SyntheticToolTurn,
  ) => SyntheticToolTurnReply;
  'kivoagent:dispose': () => Ok;
}

/** The version and capabilities of each host provider that the engine was given. */
export type DesktopProviderBootstrap = Partial<
  Record<
    'browser' | 'exec' | 'appHealth' | 'appProbe' | 'appData' | 'debug',
    { version: number; capabilities: readonly string[] }
  >
>;

/** An app that the agent wrote was checked and registered. */
export interface KivoAgentAppInstalledEvent {
  appId: string;
  bundleName: 'experimental';
  packageMeta: { manifest: object };
  contentHash: string;
  appRev: number;
}

export interface EnginePushes {
  'kivoagent:event': RoutedAgentEvent;
  'kivoagent:status-changed': UiEngineStatus;
  'kivoagent:bootstrap': DesktopProviderBootstrap;
  'kivoagent:app-installed': KivoAgentAppInstalledEvent;
  /**
   * The main chat's agent is to do now what the user has had it schedule. `holdsOthersText` if a text that
   * the agent had read may have asked for it.
   */
  'kivoagent:task-due': { message: string; holdsOthersText: boolean };
}

declare module './index.ts' {
  interface Calls extends EngineCalls {}
  interface Pushes extends EnginePushes {}
}

export const engineApi = {
  kivoagentStart: call('kivoagent:start'),
  kivoagentGetEnvModelConfig: call('kivoagent:get-env-model-config'),
  kivoagentSetConfig: call('kivoagent:set-config'),
  kivoagentGetRuntimeMetadata: call('kivoagent:get-runtime-metadata'),
  kivoagentGetStatus: call('kivoagent:get-status'),
  kivoagentOnStatusChanged: on('kivoagent:status-changed'),
  kivoagentRun: call('kivoagent:run'),
  kivoagentRejoinRun: call('kivoagent:rejoin-run'),
  kivoagentAbort: call('kivoagent:abort'),
  kivoagentConfirmAction: call('kivoagent:confirm-action'),
  onKivoAgentEvent: on('kivoagent:event'),
  kivoagentOnAppInstalled: on('kivoagent:app-installed'),
  kivoagentOnTaskDue: on('kivoagent:task-due'),
  kivoagentInjectSyntheticToolTurn: call('kivoagent:inject-synthetic-tool-turn'),
  kivoagentSessionList: call('kivoagent:session-list'),
  kivoagentSessionHistory: call('kivoagent:session-history'),
  kivoagentGiveUpRun: call('kivoagent:give-up-run'),
  kivoagentHasInterruptedWork: call('kivoagent:has-interrupted-work'),
  kivoagentSessionCreate: call('kivoagent:session-create'),
  kivoagentSessionSwitch: call('kivoagent:session-switch'),
  kivoagentSessionRename: call('kivoagent:session-rename'),
  kivoagentSessionArchive: call('kivoagent:session-archive'),
  kivoagentSessionDelete: call('kivoagent:session-delete'),
  kivoagentDispose: call('kivoagent:dispose'),
  fetchModels: call('kivoagent:fetch-models'),
};
