// The run in flight and the queue, persisted across reloads. They are saved together with the chats,
// so that both describe the same moment and a reloaded page renders no event twice.
import type { KivoAgentBridgeState } from '../store/bridge-store.ts';
import { RUN_STATE_KEY, shouldPersistMessagesInThisFrame } from '../store/chat/persistence.ts';
import type { ChatTurn } from '../store/chat/stream-text.ts';
import { readPreference } from '../store/ui/preferences.ts';
import { composeRunMessage } from './attachments.ts';
import type { PendingRun } from './run-types.ts';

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

/** False when the storage is full. */
export function writePersistedRuns(runs: PersistedRuns): boolean {
  const withoutImages = { ...runs, queue: runs.queue.map(withTextOnly) };
  for (const form of [runs, withoutImages]) {
    try {
      localStorage.setItem(RUN_STATE_KEY, JSON.stringify(form));
      return true;
    } catch {
      // Queued images can exceed the storage quota; try again without them.
    }
  }
  return false;
}

export function readPersistedRuns(): PersistedRuns | undefined {
  if (!shouldPersistMessagesInThisFrame()) return undefined;
  try {
    return JSON.parse(readPreference(RUN_STATE_KEY) ?? 'null') ?? undefined;
  } catch {
    return undefined;
  }
}

export function withoutMessage(run: PendingRun): PendingRun {
  const { runId, appId, op, agentId, source, isAnswer } = run;
  return { runId, appId, op, agentId, source, ...(isAnswer && { isAnswer }), message: '' };
}

/** The agent is told of the missing images, or it would answer as if there had been none. */
function withTextOnly(run: PendingRun): PendingRun {
  if (typeof run.message === 'string') return run;
  const texts = run.message.flatMap((block) => (block.type === 'text' ? [block.text] : []));
  const lost = {
    imageBlocks: [],
    nonImageFileRefs: [],
    droppedCount: run.message.length - texts.length,
    truncatedCount: 0,
  };
  return { ...run, message: composeRunMessage(texts.join('\n\n'), lost) };
}
