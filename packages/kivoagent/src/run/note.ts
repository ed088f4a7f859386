import type { RunRequest } from '../interface.ts';
import type { MemoryStore } from '../memory/memory-store.ts';
import { memoryOwners } from '../tools/memory.ts';
import { textOf } from './message-text.ts';

/** What the model should know beside the user's word. */
export function noteFor(
  { appId, message }: RunRequest,
  memory: MemoryStore,
  { news, didBreakOff }: { news: string[]; didBreakOff: boolean },
): string {
  const found = memory.search(textOf(message), { limit: 12, appIds: memoryOwners(appId) });
  // What the talks were called says nothing that helps.
  const remembered = found.filter((entry) => entry.source !== 'run').slice(0, 8);
  const parts = [`It is ${new Date().toString()}.`];
  if (didBreakOff) {
    parts.push(
      'Your last run broke off, and what it changed may have been undone. Look before you build on it.',
    );
  }
  if (remembered.length > 0) {
    parts.push(`You remember:\n${remembered.map((entry) => `- ${entry.text}`).join('\n')}`);
  }
  if (news.length > 0) parts.push(`The app has told since then:\n${news.join('\n')}`);
  return parts.join('\n\n');
}
