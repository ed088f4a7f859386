import { join } from 'node:path';
import { CHATS_STORAGE_KEY, createShellStorage } from '../../contracts/shell-storage.ts';
import { ShellStorageDatabase } from '../../main/core/shell-storage.ts';
import type { Growth } from '../growth.ts';
import { inTemporaryFolder } from '../sample-app.ts';

const ROUNDS = 300;
const [FEW, MANY] = [20, 20_000];

/** Stores a chat to which one message was added. */
export const savedMessage = (): Promise<Growth> =>
  inTemporaryFolder(async (folder) => {
    const database = new ShellStorageDatabase(join(folder, 'storage.db'));
    const localStorage = createShellStorage([], CHATS_STORAGE_KEY, {
      // As text, like the page's messages.
      save: (changes) => database.save(JSON.parse(JSON.stringify(changes))),
      load: () => null,
      loadChats: () => [],
    });
    Object.assign(globalThis, { localStorage, __KIVOSTRELL_MAIN_CHAT_INLINE__: true });
    const { useChatStore } = await import('../../src/store/chat/chat-store.ts');
    const { hydrateFromStorage, setMessages, save } = useChatStore.getState();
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
        await Promise.resolve();
        const added = { ...messages[0], id: `new-${round}` } as (typeof messages)[0];
        useChatStore.setState({ messagesByAgent: { 'kivoagent-1': [...chats[chat], added] } });
        const start = performance.now();
        save();
        await Promise.resolve();
        times[chat].push(performance.now() - start);
      }
    }
    database.close();
    const median = (values: number[]) => values.toSorted((a, b) => a - b)[ROUNDS >> 1] ?? 0;
    const costs: Growth['costs'] = [median(times.few), median(times.many)];
    const step = 'a message saved in a chat of 20 and of 20,000';
    // With each new message, a chat of more than 200 also drops its oldest one.
    return { step, costs, unit: 'ms', limit: 2.5 };
  });
