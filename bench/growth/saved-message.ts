import { MemoryStorage } from '../../testing/memory-storage.ts';
import type { Growth } from '../growth.ts';

const ROUNDS = 300;
const [FEW, MANY] = [20, 20_000];

/** A message that is added to a chat and stored. */
export async function savedMessage(): Promise<Growth> {
  Object.assign(globalThis, {
    localStorage: new MemoryStorage(),
    __KIVOSTRELL_MAIN_CHAT_INLINE__: true,
  });
  const { useChatStore } = await import('../../src/store/chat/chat-store.ts');
  const { addMessage, hydrateFromStorage, setMessages } = useChatStore.getState();
  hydrateFromStorage();
  const messages = Array.from({ length: MANY }, (_, index) => ({
    id: `m-${index}`,
    role: 'assistant' as const,
    content: `Answer ${index}. `.repeat(100),
    timestamp: '10:00',
  }));
  const chats = { few: messages.slice(-FEW), many: messages };
  const times: Record<keyof typeof chats, number[]> = { few: [], many: [] };
  for (let round = 0; round < ROUNDS; round++) {
    for (const chat of ['few', 'many'] as const) {
      setMessages('kivoagent-1', chats[chat]);
      const start = performance.now();
      addMessage('kivoagent-1', { role: 'user', content: `Question ${round}` });
      times[chat].push(performance.now() - start);
    }
  }
  const median = (values: number[]) => values.toSorted((a, b) => a - b)[ROUNDS >> 1] ?? 0;
  const costs: Growth['costs'] = [median(times.few), median(times.many)];
  return { step: 'a message saved in a chat of 20 and of 20,000', costs, unit: 'ms', limit: 1.5 };
}
