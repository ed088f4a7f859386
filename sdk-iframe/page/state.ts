// Everything that the chat page knows. Modules change it, and rendering follows by itself.
import { create } from 'zustand';
import type { PickedDirectory } from '../../contracts/authoring/page-messages.ts';
import type { RunEvent } from '../../contracts/authoring/run-events.ts';
import type { RuntimeMode } from '../../contracts/authoring/run-record.ts';
import {
  DEFAULT_CLI_ID,
  type PlannedRunRequest,
  type RoutingCallConfig,
} from '../../contracts/authoring/run-request.ts';
import type { DescribedElement } from '../../contracts/element-block.ts';
import { DEFAULT_PREFERENCES, type Preferences } from '../../contracts/preferences.ts';
import type { ReducerState } from '../runtime/progress-reducer.ts';
import type { Fields, UserMessage } from './transcript/store/messages.ts';
import { TranscriptStore } from './transcript/store/transcript-store.ts';

export interface PageConfig {
  appId: string;
  appName: string;
  /** The draft whose conversation this one continues. */
  aliasAppId: string;
  existingApp: boolean;
  route: RoutingCallConfig;
  upstreamModel: string;
  /** Overrides `route`, field by field, for the page's short model calls. */
  understandingRoute: RoutingCallConfig;
  cliAuthoringMode?: 'create' | 'edit';
}

/** A run that the page follows. Its fields are changed in place. */
export interface Run {
  readonly id: string;
  readonly appId: string;
  readonly isResumed: boolean;
  /** The agent gets the message as it is, and nothing is delivered or tested for it. */
  readonly isDirect: boolean;
  readonly controller: AbortController;
  /** The last event that is in the transcript. Never the end event, which a resume must get again. */
  lastSeq: number;
  lastEvent?: RunEvent;
  /** An orchestrator run ends only with `cli_done`, and shows no done card. */
  isOrchestrator: boolean;
  hasAnnouncedPreview: boolean;
  hostSignal?: 'ready' | 'timeout';
  progress: ReducerState;
  lastEventAt: number;
  /** What the user waits for, if more than three dots can say it. */
  modelNotice?: string;
  /** The model's done card, held back until the app is on screen. */
  heldDoneCard?: Fields;
}

/** What the agent is asked to do. */
export interface Job {
  prompt: string;
  localPaths: string[];
  /** What it goes on with. A new run knows of it only what fits into `transcriptContext`. */
  earlier?: UserMessage[];
  /** The user's messages that it answers. */
  messages?: UserMessage[];
  /** It cannot be a question, so it is never answered as chat. */
  isBuildRequest?: boolean | undefined;
  /** Makes it a planned run, which executes or revises this plan. */
  plan?: Pick<
    PlannedRunRequest,
    'approvedPlanId' | 'approvedPlanToken' | 'planFeedbackPlanId' | 'planFeedback'
  >;
}

/** A message sent during a run. It becomes a run of its own unless the agent takes it. */
interface FollowUp extends Job {
  id: string;
}

interface PendingCreate extends Job {
  /** Absent while the server is still restating the request. */
  understanding?: string;
}

export interface PageState extends Preferences {
  isEmbedded: boolean;
  config: PageConfig;
  /** "cli" sends messages straight to the agent. Every host sets "sdk". */
  runtimeMode: RuntimeMode;
  /** Changes when the conversation is cleared or left, which outdates every pending answer. */
  conversation: number;
  /** Counts the changes to `transcript` and to the fields of a run. */
  revision: number;

  run: Run | null;
  /** A run that has delivered its app, until the host has been told. */
  closingRun: Run | null;
  lastRunId: string | null;
  endedRunIds: string[];
  followUps: FollowUp[];
  /** Requests that the user is waiting for outside a run. */
  pendingRequests: number;
  pendingCreate: PendingCreate | null;
  /** The agent's question whose countdown is running. */
  askDecision: { cardId: string; deadlineAt: number } | null;

  draft: string;
  isReadOnly: boolean;
  isRequestingMode: boolean;
  selection: DescribedElement[];
  files: File[];
  folders: PickedDirectory[];
}

export const usePageState = create<PageState>(() => ({
  ...DEFAULT_PREFERENCES,
  isEmbedded: false,
  config: {
    appId: '',
    appName: '',
    aliasAppId: '',
    existingApp: false,
    route: { cliId: DEFAULT_CLI_ID },
    upstreamModel: '',
    understandingRoute: {},
  },
  locale: 'zh',
  runtimeMode: 'sdk',
  conversation: 0,
  revision: 0,
  run: null,
  closingRun: null,
  lastRunId: null,
  endedRunIds: [],
  followUps: [],
  pendingRequests: 0,
  pendingCreate: null,
  askDecision: null,
  draft: '',
  isReadOnly: false,
  isRequestingMode: false,
  selection: [],
  files: [],
  folders: [],
}));

export const { getState, setState } = usePageState;

/** Changed in place: call `markChanged` afterwards. */
export const transcript = new TranscriptStore();

export const markChanged = () => setState(({ revision }) => ({ revision: revision + 1 }));

export function editsExistingApp(): boolean {
  const { existingApp, aliasAppId } = getState().config;
  return existingApp || aliasAppId !== '';
}

/** Shows the typing indicator until the work has ended, or nobody waits for it any more. */
export async function whileWaiting<Result>(work: Promise<Result>): Promise<Result> {
  const isCurrent = watchConversation();
  setState(({ pendingRequests }) => ({ pendingRequests: pendingRequests + 1 }));
  try {
    return await work;
  } finally {
    if (isCurrent()) setState(({ pendingRequests }) => ({ pendingRequests: pendingRequests - 1 }));
  }
}

/** Returns a test of whether the user is still in the conversation that is open now. */
export function watchConversation(): () => boolean {
  const { conversation } = getState();
  return () => getState().conversation === conversation;
}

/** Outdates the answers to every request that is under way. */
export const abandonRequests = () =>
  setState(({ conversation }) => ({ conversation: conversation + 1, pendingRequests: 0 }));
