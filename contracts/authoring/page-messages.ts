// The window messages between the authoring chat page and the shell component that frames it.
import { type Preferences, toQuery } from '../preferences.ts';
import type { RuntimeMode } from './run-record.ts';
import type { RoutingCallConfig } from './run-request.ts';
import type { ServerAccess } from './server-routes.ts';

/** An element that the user picked in the app. */
export interface PageElement {
  selector: string;
  tag: string;
  text: string;
  html: string;
  breadcrumbs: string[];
  styles: Record<string, string>;
  rect: { x: number; y: number; width: number; height: number };
}

export interface PickedDirectory {
  path: string;
  name: string;
}

/** An absent route field keeps its earlier value, except for `upstreamModel`. */
export interface PageInitConfig extends RoutingCallConfig, Partial<Preferences> {
  appId: string;
  appName?: string;
  /** The draft id whose conversation now belongs to `appId`. */
  transcriptAliasFromAppId?: string;
  existingApp: boolean;
  readOnly: boolean;
  upstreamModel?: string;
  /** The model route for routing, chat answers and the restated requirement. */
  understandingConfig?: RoutingCallConfig;
  transcriptSnapshot?: unknown[];
  transcriptAliasSnapshot?: unknown[];
  cliAuthoringMode?: 'create' | 'edit';
  /** A run that the page follows again, unless it has seen that run end. */
  resumeRunId?: string;
  resumeAfterSeq?: number;
}

/** A message as the host has extended it for the agent. */
export interface PreparedPrompt {
  prompt: string;
  /** Folders that the agent may read besides the message's attachments. */
  localPaths?: string[];
}

/** What stands in the field that the host shows while the page loads. */
export interface EarlyText {
  text: string;
  selection: [start: number, end: number];
  /** The user is in that field, and goes on typing in the page's. */
  hasKeyboard: boolean;
}

/** Goes with a text from another page's message field. */
export interface PastedParts {
  /** What the user has pasted into it, so that others may have written it. */
  pastedTexts?: string[];
}

/** From the host to the page. */
export type AuthoringPageMessage =
  /** Opens the channel. It may be repeated at any time, and never disturbs a run. */
  | { type: 'init'; sessionId: string; config: PageInitConfig }
  | ({
      type: 'send';
      prompt: string;
      localPaths?: string[];
      attachedFiles?: string[];
      /** The user asked for an app or a change outright, so the message is not a question. */
      isBuildRequest?: boolean;
      /** The user's part of a prompt that also quotes an app. Only it may name local files. */
      ownWords?: string;
    } & PastedParts)
  | { type: 'abort' }
  | { type: 'clear' }
  | { type: 'theme'; themeMode: Preferences['themeMode'] }
  /** Replaces what stands in the message field. */
  | { type: 'prefill'; prompt: string }
  | ({ type: 'take_over' } & EarlyText & PastedParts)
  | { type: 'read_only'; readOnly: boolean }
  | ({ type: 'selected_elements'; elements: PageElement[] } & PastedParts)
  | { type: 'set_runtime_mode'; mode: 'sdk' }
  | { type: 'runtime_mode_denied'; mode: 'sdk' }
  | { type: 'pick-directory-result'; requestId: string; result: PickedDirectory | null }
  /** With `error` the run does not start, and the page shows the text. */
  | ({ type: 'prepare_prompt_result'; requestId: string; error?: string } & Partial<PreparedPrompt>)
  /** These two may come before the run's end; the page remembers them until then. */
  | { type: 'host_app_ready'; runId?: string; appId?: string }
  | { type: 'host_app_ready_timeout'; runId?: string; appId?: string }
  /** The user has thrown away the changes that the conversation speaks of. */
  | { type: 'changes_discarded' }
  | { type: 'set_dev_mode'; on: boolean };

/** Every `run_started` is answered by exactly one of these, after an inactive snapshot. */
export type RunEndMessage =
  /** The run delivered its app, and the host has shown it or given up waiting. */
  | { type: 'done'; runId: string }
  /** Nothing was installed. Without a run id: a message was settled without starting a run. */
  | { type: 'chat_done'; runId?: string }
  | { type: 'aborted'; runId: string }
  /** The page has shown `message` already. */
  | { type: 'error'; runId: string; message: string };

/** Work that the page has taken on. Each ends with an answer, the end of a run, or a notice. */
export type OwedWork =
  /** A message is being uploaded, routed, answered or prepared. */
  | 'message'
  /** A creation counts down to its start, or waits for a last word from the user. */
  | 'confirmation'
  | 'run'
  /** Messages that become runs of their own after the current one. */
  | 'queue';

/** From the page to the host. */
export type SdkIframeMessage =
  | RunEndMessage
  | { type: 'ready' }
  /**
   * What the page still owes the user; sent whenever that changes, and after the end message of
   * the work that has just ended. The host keeps the page alive until nothing is left.
   */
  | { type: 'owed_work'; work: OwedWork[] }
  | { type: 'unsent_text'; text: string }
  /** Another page may go on with the message field's text. */
  | { type: 'pasted_text'; text: string }
  | { type: 'run_started'; runId: string; runtimeMode: RuntimeMode }
  | { type: 'assistant_start' }
  | { type: 'runtime_mode_request'; mode: RuntimeMode }
  | { type: 'selected_elements_consumed' }
  | { type: 'selected_elements_clear' }
  /** `messages` holds the events up to `sseSeq`, so the two must be stored together. */
  | {
      type: 'transcript_snapshot';
      appId: string;
      messages: unknown[];
      runId?: string;
      sseSeq: number;
      runtimeMode: RuntimeMode;
      active: boolean;
    }
  | { type: 'pick-directory'; requestId: string }
  /** Sent before every run on an installed app, also for a prompt that came with `send`. */
  | { type: 'prepare_prompt'; requestId: string; prompt: string }
  | { type: 'app_preview_ready'; appId: string; entry: 'index.html' }
  | { type: 'create_branch_promote_completed'; appId: string; runId?: string }
  | { type: 'plan_waiting'; runId?: string; planId?: string; status?: string };

/** On the wire every message carries the nonce that the host chose in `init`. */
export type WithNonce<Message> = Message & { nonce: string };

export function chatPageUrl({ url, token }: ServerAccess, preferences: Preferences): string {
  const query = new URLSearchParams({ embed: '1', token, ...toQuery(preferences) });
  return `${new URL(url).origin}/?${query}`;
}
