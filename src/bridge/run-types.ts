import type { DesktopLLMContentBlock, KivoAgentOp } from '../../contracts/engine/vocabulary.ts';
import { MAIN_CHAT_BUCKET } from '../store/chat/message.ts';
import { resolveMessageBucket } from './buckets.ts';
import type { BuildTracking } from './delivery/build-tracking.ts';
import type { MarkerReader } from './marker-reader.ts';
import type { RunTimers } from './run-timers.ts';

type RunSource = 'chat' | 'feedback' | 'probe' | 'diagnostic' | 'system';

export interface RunRequest {
  message: string | DesktopLLMContentBlock[];
  appId: string;
  op?: KivoAgentOp;
  /** The chat that gets the run's messages. */
  agentId?: string;
  source?: RunSource;
  runContext?: unknown;
  /** An app has written the message, or others may have had a say in it. */
  holdsAppText?: boolean;
  /** The parts of the message that the user has pasted. */
  pastedTexts?: string[];
  /** The user's message in the chat. */
  messageId?: string;
  /** Set for answers to a paused run, which must not be blocked by the pause. */
  allowWhilePaused?: boolean;
  /** The user's click on a card, such as the approval of a plan. */
  isAnswer?: boolean;
  /** Continues an interrupted run, whose unfinished changes are then put back. */
  isResume?: boolean;
  /** For a repair: where the user has asked for what it completes. */
  orderedIn?: ChatPlace | undefined;
}

/** An app's own chat, or the main one. */
export interface ChatPlace {
  appId: string;
  agentId: string;
}

export interface PendingRun {
  runId: string;
  message: RunRequest['message'];
  appId: string;
  op: KivoAgentOp;
  agentId: string;
  source: RunSource;
  isAnswer?: boolean;
  isResume?: boolean;
  orderedIn?: ChatPlace;
  runContext?: unknown;
  holdsAppText?: boolean;
  pastedTexts?: string[];
  /** The user's message in the chat. */
  messageId?: string;
}

/** The run in flight, with the state accumulated from its events. */
export interface CurrentRun extends PendingRun {
  markers: MarkerReader;
  /** The payload of the agent's report about the desktop, shown when the run ends. */
  platformReport?: string;
  /** Sequence number of the last event that this page has processed. */
  lastSeq: number;
  /** Events up to this number were rendered before a reload or a reconnect. */
  renderedSeq: number;
  build: BuildTracking;
  /** The engine is done with it, and its apps are being installed. */
  isEnding?: boolean;
  timers: RunTimers;
}

/** Runs that build an app. The build progress supervises them instead of the stall watchdog. */
export const isBuildRun = ({ op }: Pick<PendingRun, 'op'>) => op === 'create' || op === 'update';

/** Whether the user waits for what the run makes. */
export const isFromUser = ({ source, isAnswer }: Pick<PendingRun, 'source' | 'isAnswer'>) =>
  source === 'chat' || isAnswer === true;

export function toPendingRun({
  message,
  appId,
  op,
  agentId,
  source,
  runContext,
  holdsAppText,
  pastedTexts = [],
  isAnswer,
  isResume,
  orderedIn,
  messageId,
}: RunRequest): PendingRun {
  return {
    runId: newRunId(),
    message,
    appId,
    op: op ?? 'chat',
    agentId: agentId ?? resolveMessageBucket({ appId, provider: MAIN_CHAT_BUCKET }),
    source: source ?? 'system',
    ...(isAnswer && { isAnswer }),
    ...(isResume && { isResume }),
    ...(orderedIn && { orderedIn }),
    ...(messageId && { messageId }),
    ...(runContext !== undefined && { runContext }),
    ...(pastedTexts.length > 0 && { pastedTexts }),
    ...((holdsAppText || source === 'feedback' || source === 'probe') && { holdsAppText: true }),
  };
}

const newRunId = () =>
  `${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;
