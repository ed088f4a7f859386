import { z } from 'zod';
import type { RunRequest } from '../interface.ts';
import { type MemoryKind, memoryKinds } from '../memory/memory-store.ts';
import { chatOf, mainChatId } from './places.ts';
import { defineTool, failed, inLocale, type ToolCall } from './tool.ts';

/** Such as "2026-05-04 17:30". */
const localTime = (time: string) => new Date(time).toLocaleString('sv').slice(0, 16);

const saveTool = defineTool({
  name: 'memory_save',
  description:
    'Remembers something for later conversations: a fact, something about the user, a decision, something you have learned, or a correction of yours. Never passwords or keys.',
  phase: 'indexing',
  input: z.object({
    text: z.string().min(1).max(2_000),
    kind: z.enum(Object.keys(memoryKinds) as [MemoryKind, ...MemoryKind[]]).default('fact'),
    tags: z.array(z.string()).max(8).optional(),
  }),
  async run({ text, kind, tags }, call) {
    const [title, change] = inLocale(
      call.request,
      ['Remember this?', 'keep this for all later conversations'],
      ['要记住这些内容吗？', '在以后的所有对话中记住以下内容'],
    );
    if (!(await mayChange(call, title, change, text))) return refusal;
    const { memory, request, sessionId } = call;
    memory.save({ kind, text, appId: chatOf(request), sessionId, ...(tags && { tags }) });
    return 'Remembered.';
  },
});

/** Not offered where others read the answer. */
export const recallTools = [
  defineTool({
    name: 'memory_search',
    description:
      'Searches what you remember of earlier conversations, and what the user has asked for in them. Without `query` it lists the latest, such as those of this morning.',
    phase: 'reading',
    input: z.object({
      query: z.string().default(''),
      limit: z.int().min(1).max(50).default(10),
    }),
    run({ query, limit }, { memory, request }) {
      const options = { limit, ...memoriesFor(request) };
      const found = memory.search(query, options);
      const listed = found.length > 0 ? found : memory.latest(options);
      if (listed.length === 0) return 'You remember nothing yet.';
      const lines = listed.map(
        ({ id, text, createdAt }) => `- ${text} (${localTime(createdAt)}, id ${id})`,
      );
      if (found.length === 0 && query) lines.unshift('Nothing has these words. The latest:');
      return lines.join('\n');
    },
  }),
  defineTool({
    name: 'memory_forget',
    description:
      'Forgets what the user no longer wants you to remember, for good. The ids come from `memory_search`.',
    phase: 'indexing',
    input: z.object({ ids: z.array(z.string()).min(1) }),
    async run({ ids }, call) {
      const { appIds } = memoriesFor(call.request);
      const texts = call.memory.read(ids, appIds).map(({ text }) => text);
      if (texts.length === 0) return failed('There is nothing with these ids.');
      const [title, change] = inLocale(
        call.request,
        ['Forget this?', 'forget this'],
        ['要忘记这些内容吗？', '忘记以下内容'],
      );
      if (!(await mayChange(call, title, change, texts.join('\n')))) return refusal;
      call.memory.forget(ids, appIds);
      return `Forgotten: ${texts.join('; ')}`;
    },
  }),
];

export const memoryTools = [saveTool, ...recallTools];

const refusal = failed('Your memory was not changed: the user has not allowed it.');

/** What is remembered returns in every later conversation, so a stranger's text must not decide on it. */
export async function mayChange(call: ToolCall, title: string, change: string, text: string) {
  if (!call.known.holdsOthers || call.known.isOwnNote(text)) return true;
  const description = inLocale(
    call.request,
    `The agent has read what may come from others, and wants to ${change}:`,
    `智能体读过可能来自他人的内容，现在想${change}：`,
  );
  const question = { title, description: `${description}\n\n${text}`, isDenyFirst: true };
  return call.confirm({ ...question, risk: 'medium' });
}

/** A run may see its own app's memories and those of the main chat. */
export function memoriesFor({ appId, op }: RunRequest): { appIds: string[]; source?: string } {
  // An app writes its own agent's prompt, so that agent only gets the knowledge that the app came with.
  if (op === 'app-chat') return { appIds: [appId], source: 'domain_seed' };
  return { appIds: [appId, mainChatId] };
}
