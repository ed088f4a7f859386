// The run in flight and the queue, persisted across reloads. They are saved together with the chats,
// so that both describe the same moment and a reloaded page renders no event twice.
import type { KivoAgentBridgeState } from '../store/bridge-store.ts';
import { shouldPersistMessagesInThisFrame } from '../store/chat/persistence.ts';
import type { ChatTurn } from '../store/chat/stream-text.ts';
import { readPreference, writePreference } from '../store/ui/preferences.ts';
import type { PendingRun } from './run-types.ts';

const RUNS_KEY = 'kivoagent-work';
/** Kept apart: it may hold images, which must not be sent again with each save. */
const QUEUE_KEY = 'kivoagent-queue';

export interface PersistedRuns {
  /** The run in flight, without its message. */
  run: PendingRun | null;
  /** Sequence number of its last event that the chat shows. */
  renderedSeq: number;
  turn: ChatTurn;
  queue: PendingRun[];
  /** The user's messages whose runs were still being prepared. Older versions did not store them. */
  unsentIds?: string[];
  pausedAppId: string;
  state: Partial<KivoAgentBridgeState>;
}

export function writePersistedRuns({ queue, ...runs }: PersistedRuns): void {
  writePreference(RUNS_KEY, JSON.stringify(runs));
  writePreference(QUEUE_KEY, JSON.stringify(queue));
}

export function readPersistedRuns(): PersistedRuns | undefined {
  if (!shouldPersistMessagesInThisFrame()) return undefined;
  try {
    const runs = JSON.parse(readPreference(RUNS_KEY) ?? 'null');
    // Earlier versions stored the queue with the runs.
    return runs && { queue: JSON.parse(readPreference(QUEUE_KEY) ?? '[]'), ...runs };
  } catch {
    return undefined;
  }
}

export function withoutMessage(run: PendingRun): PendingRun {
  const { runId, appId, op, agentId, source, isAnswer, orderedIn } = run;
  const kept = { runId, appId, op, agentId, source, message: '' };
  return { ...kept, ...(isAnswer && { isAnswer }), ...(orderedIn && { orderedIn }) };
}
