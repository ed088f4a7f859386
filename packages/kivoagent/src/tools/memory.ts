import { z } from 'zod';
import { type MemoryKind, memoryKinds } from '../memory/memory-store.ts';
import { mainChatId } from './places.ts';
import { defineTool } from './tool.ts';

export const memoryTools = [
  defineTool({
    name: 'memory_save',
    description:
      'Remembers something for later conversations: a fact, something about the user, a decision, something you have learned, or a correction of yours. Never passwords or keys.',
    phase: 'indexing',
    input: z.object({
      text: z.string().min(1).max(2_000),
      kind: z.enum(Object.keys(memoryKinds) as [MemoryKind, ...MemoryKind[]]).default('fact'),
      tags: z.array(z.string()).max(8).optional(),
    }),
    run({ text, kind, tags }, { memory, request }) {
      memory.save({ kind, text, appId: request.appId, ...(tags && { tags }) });
      return 'Remembered.';
    },
  }),
  defineTool({
    name: 'memory_search',
    description: 'Searches what you remember of earlier conversations.',
    phase: 'reading',
    input: z.object({ query: z.string().min(1), limit: z.int().min(1).max(50).default(10) }),
    run({ query, limit }, { memory, request }) {
      const found = memory.search(query, { limit, appIds: memoryOwners(request.appId) });
      const lines = found.map((entry) => `- ${entry.text} (${entry.createdAt.slice(0, 10)})`);
      return lines.join('\n') || 'Nothing found.';
    },
  }),
];

/** A run may see its own app's memories and those of the main chat. */
export const memoryOwners = (appId: string) => [appId, mainChatId];
