// The requests with which the chat page starts a run or has a message routed.
import type { Locale } from '../texts/translator.ts';

/** The id under which stored settings and requests name the coding agent. */
export const DEFAULT_CLI_ID = 'anthropic:claude-code';

/** The server has no model settings: each request carries its route. */
export interface RoutingCallConfig {
  cliId?: string;
  /** "anthropic" (the default), "openai-chat" or "openai-responses". */
  protocol?: string;
  model?: string;
  /** Never logged. */
  apiKey?: string;
  baseUrl?: string;
  /** A path below the base URL, or a full URL. */
  endpointPath?: string;
}

/** More than these files and folders are not passed on: they go through command lines. */
export const MAX_ATTACHMENTS = 64;

export interface TranscriptTurn {
  role: 'user' | 'assistant';
  text: string;
}

/**
 * `POST /api/orchestrator-create`. Answers with the run's events, which always end in one
 * `cli_done` (or in `aborted` when the server shuts down); 400 for a bad request. A run id that is
 * already known starts nothing and gets that run's events.
 */
export interface RunRequest extends RoutingCallConfig {
  prompt: string;
  /** The user has pasted some of the prompt, so others may have written it. */
  hasPastedText?: boolean;
  /** "create-run-<time in base 36>-<6 random characters>" */
  runId: string;
  /** A draft id or an installed id. The server decides itself whether it creates or edits. */
  appId: string;
  existingApp?: boolean;
  supersedesAppId?: string;
  /** Uploaded files, attached folders, and paths that the user has typed. */
  localPaths?: string[];
  /**
   * The prompt also quotes an app's page or a model, so a path in it must not let the agent read
   * the file. By default it does.
   */
  ignoresPromptPaths?: boolean;
  transcriptContext?: TranscriptTurn[];
  /** The provider's own name for the model, where `model` is the one an outside agent accepts. */
  upstreamModel?: string;
  permissionMode?: string;
  /** Has the agent write requirements, design and tasks first. */
  spec?: boolean;
  /** The language of the run's own timeline lines; "zh" by default. */
  locale?: Locale;
}

/**
 * `POST /api/chat`: a planned run, which ends in one `done`, `error` or `aborted`. The orchestrator
 * route hands a request that names a plan to it. See `sdk-iframe/README.md`.
 */
export interface PlannedRunRequest extends Partial<RunRequest> {
  appId: string;
  approvedPlanId?: string;
  /** From the plan's approval. It starts one run. */
  approvedPlanToken?: string;
  planFeedbackPlanId?: string;
  planFeedback?: string;
}

/** How a run ended. */
export type RunOutcome =
  /** Installed and tested. A new app is on its main copy, an edit on the branch copy. */
  | 'delivered'
  /** The agent changed no file; nothing was installed. */
  | 'unchanged'
  /** The agent waits for the user's answer to a `card:ask`. */
  | 'asked'
  /** Installed on the branch copy, but the self-test or the promotion failed. */
  | 'unverified'
  | 'failed'
  | 'stopped'
  | 'timed-out';

/** The payload of an orchestrator run's `cli_done`. Its text was already sent as `cli_text`. */
export type RunResult = {
  isError: boolean;
  resultText: string;
  outcome: RunOutcome;
  /** The model service does not accept what the request says. */
  isContentRefused?: true;
  /** Present once the run has installed something. */
  installedAppId?: string;
};

interface RoutingRequest extends RoutingCallConfig {
  prompt: string;
  transcriptContext?: TranscriptTurn[];
  /** The language of the reply; "zh" by default. */
  locale?: Locale;
}

interface RouteIntentRequest extends RoutingRequest {
  existingApp?: boolean;
  hasSelectedElements?: boolean;
  /** The user has been asked whether to create the app that they described. */
  awaitsConfirmation?: boolean;
}

interface ChatAnswerRequest extends RouteIntentRequest {
  appId?: string;
  selectedElements?: { tag?: string; selector?: string; text?: string }[];
}

export interface RouteIntentResult {
  intent: 'create_app' | 'confirm_create' | 'edit_app' | 'chat_only' | 'clarify';
  /** From 0 to 1. */
  confidence: number;
  reply: string;
}

/** `fallback` marks a result that was made without the model, whose call failed. */
type Reply<Result> = { ok: true; fallback?: true } & Result;

/** All are POSTs. Only a missing prompt or an unknown `cliId` gets an error status. */
export interface RoutingCalls {
  '/api/understand': {
    request: RoutingRequest & { protocolHint?: string };
    reply: Reply<{ understanding: string }>;
  };
  '/api/route-intent': { request: RouteIntentRequest; reply: Reply<RouteIntentResult> };
  '/api/chat-answer': {
    request: ChatAnswerRequest;
    reply: Reply<{
      answer: string;
      /** Of the model, with the engine's code for it. */
      error?: string;
      code?: string;
      endpoint?: string;
      model?: string | null;
    }>;
  };
  '/api/create-handoff-prompt': { request: RoutingRequest; reply: Reply<{ prompt: string }> };
}

export const CHAT_ANSWER_APOLOGY: Record<Locale, string> = {
  en: '(The model could not be reached, so this went unanswered. Please send it again in a moment.)',
  zh: '（连接模型时出了点问题，刚才这句没答上来，稍等片刻再发一次就好。）',
};

export function sanitizeTranscriptContext(list: unknown): TranscriptTurn[] {
  if (!Array.isArray(list)) return [];
  return list
    .filter((item) => item?.role === 'user' || item?.role === 'assistant')
    .filter(({ text }) => typeof text === 'string' && text.trim() !== '')
    .slice(-12)
    .map(({ role, text }) => ({ role, text: text.trim().slice(0, 2400) }));
}
