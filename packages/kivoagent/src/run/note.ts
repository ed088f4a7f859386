import type { RunRequest } from '../interface.ts';
import type { MemoryStore } from '../memory/memory-store.ts';
import { memoryOwners } from '../tools/memory.ts';
import { textOf } from './message-text.ts';

/** Context added to the user's message: the time, relevant memories and app events. */
export function noteFor(
  { appId, message }: RunRequest,
  memory: MemoryStore,
  { appEvents, wasInterrupted }: { appEvents: string[]; wasInterrupted: boolean },
): string {
  const found = memory.search(textOf(message), { limit: 12, appIds: memoryOwners(appId) });
  // Skip timeline entries: conversation titles are not useful context.
  const remembered = found.filter((entry) => entry.source !== 'run').slice(0, 8);
  const parts = [`It is ${new Date().toString()}.`];
  if (wasInterrupted) {
    parts.push(
      'Your last run was interrupted, and what it changed may have been undone. Look before you build on it.',
    );
  }
  if (remembered.length > 0) {
    parts.push(`You remember:\n${remembered.map((entry) => `- ${entry.text}`).join('\n')}`);
  }
  if (appEvents.length > 0) parts.push(`Events from the app since then:\n${appEvents.join('\n')}`);
  return parts.join('\n\n');
}
