// What the page works at outlives it. It is written together with the chats, so that both always tell
// of the same moment: after a reload the page takes up the rest, and nothing twice.
import {
  setWorkWriter,
  shouldPersistMessagesInThisFrame,
  WORK_KEY,
} from '../store/chat/persistence.ts';
import type { ChatTurn } from '../store/chat/stream-text.ts';
import { readPreference } from '../store/ui/preferences.ts';
import type { KivoAgentBridgeState } from './bridge-store.ts';
import type { PendingRun } from './run-types.ts';

export interface KeptWork {
  /** The run that the page waits for. */
  run: PendingRun | null;
  /** The number of its last event that the chat shows. */
  shown: number;
  turn: ChatTurn;
  queue: PendingRun[];
  pausedAppId: string;
  state: Partial<KivoAgentBridgeState>;
}

/** `readWork` tells the work of the moment in which the chats are stored. */
export function keepWork(readWork: () => KeptWork): void {
  setWorkWriter(() => {
    const work = readWork();
    const withoutPictures = { ...work, queue: work.queue.map(withTextOnly) };
    for (const form of [work, withoutPictures]) {
      try {
        localStorage.setItem(WORK_KEY, JSON.stringify(form));
        return true;
      } catch {
        // Queued pictures can be larger than all that the storage takes.
      }
    }
    return false;
  });
}

export function readKeptWork(): KeptWork | undefined {
  if (!shouldPersistMessagesInThisFrame()) return undefined;
  try {
    return JSON.parse(readPreference(WORK_KEY) ?? 'null') ?? undefined;
  } catch {
    return undefined;
  }
}

function withTextOnly(run: PendingRun): PendingRun {
  if (typeof run.message === 'string') return run;
  return { ...run, message: run.message.filter(({ type }) => type === 'text') };
}
