import { expect, test, vi } from 'vitest';
import { useChatStore } from '../chat/chat-store.ts';
import { editChatAgentId, MAIN_CHAT_BUCKET } from '../chat/message.ts';
import { useSessionStore } from './session-store.ts';

vi.mock('../../desktop-api.ts', () => ({
  desktopAPI: () => ({
    kivoagentSessionCreate: async () => ({ ok: true, sessionId: 'new' }),
    kivoagentSessionSwitch: async () => ({ ok: true }),
    kivoagentSessionList: async () => ({ sessions: [], activeSessionId: 'old' }),
    kivoagentSessionHistory: async () => ({
      ok: true,
      messages: [{ role: 'user', content: 'Hi' }],
    }),
  }),
}));

test("a new session in an app's pane empties that pane and leaves the main chat alone", async () => {
  const { addMessage, getMessages } = useChatStore.getState();
  const buckets = [MAIN_CHAT_BUCKET, editChatAgentId('app.timer')];
  for (const bucket of buckets) addMessage(bucket, { role: 'user', content: 'Hello' });
  useSessionStore.setState({ activeSessionId: 'main' });
  await useSessionStore.getState().createSession('app.timer');
  expect(buckets.map((bucket) => getMessages(bucket).length)).toEqual([1, 0]);
  expect(useSessionStore.getState().activeSessionId).toBe('main');
});

test('a chat whose last request never got an answer says so when its transcript is read', async () => {
  await useSessionStore.getState().switchSession('main', 'old');
  const messages = useChatStore.getState().getMessages(MAIN_CHAT_BUCKET);
  expect(messages.map(({ content }) => content)).toEqual(['Hi', 'This turn was interrupted']);
});
