import { expect, onTestFinished, test, vi } from 'vitest';
import { MemoryStorage } from '../../../testing/memory-storage.ts';
import { useChatStore } from '../chat/chat-store.ts';
import { editChatAgentId, MAIN_CHAT_BUCKET } from '../chat/message.ts';
import { useUIStore } from '../ui/ui-store.ts';
import { useSessionStore } from './session-store.ts';

const sessions: unknown[] = [];
vi.mock('../../desktop-api.ts', () => ({
  desktopAPI: () => ({
    kivoagentSessionCreate: async () => ({ ok: true, sessionId: 'new' }),
    kivoagentSessionSwitch: async () => ({ ok: true }),
    kivoagentSessionDelete: async () => ({ ok: true }),
    kivoagentSessionList: async () => ({ sessions, activeSessionId: 'old' }),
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

test('a conversation keeps its draft when the next one begins behind an open app, until it is deleted', async () => {
  const storage = new MemoryStorage();
  vi.stubGlobal('localStorage', storage);
  onTestFinished(() => void vi.unstubAllGlobals());
  const { setInputText, switchAppInput } = useChatStore.getState();
  const draft = () => useChatStore.getState().inputText;
  useSessionStore.setState({ activeSessionId: 'old' });
  setInputText('Half a thought');
  const created = useSessionStore.getState().createSession('main-chat');
  switchAppInput(MAIN_CHAT_BUCKET, 'app.timer');
  useUIStore.setState({ selectedAppId: 'app.timer' });
  setInputText('Make it round');
  await created;
  expect(draft()).toBe('Make it round');
  useUIStore.setState({ selectedAppId: null });
  switchAppInput('app.timer', MAIN_CHAT_BUCKET);
  expect(draft()).toBe('');
  useSessionStore.setState({ activeSessionId: 'new' });
  await useSessionStore.getState().switchSession('main-chat', 'old');
  expect(draft()).toBe('Half a thought');
  await useSessionStore.getState().deleteSession('main-chat', 'old');
  expect([...storage.values()].join()).not.toContain('thought');
});

test('who begins a conversation can write in it before the list is read anew', async () => {
  const activeIds: unknown[] = [];
  const noteActive = () => activeIds.push(useSessionStore.getState().activeSessionId);
  await useSessionStore.getState().createSession('main-chat', undefined, noteActive);
  noteActive();
  expect(activeIds).toEqual(['new', 'old']);
});

test('a message that never reached the agent stays in its conversation after a restart', async () => {
  const storage = new MemoryStorage();
  vi.stubGlobal('localStorage', storage);
  sessions.push({ sessionId: 'old', updated: new Date(0).toISOString() });
  onTestFinished(() => void vi.unstubAllGlobals());
  useSessionStore.setState({ activeSessionId: 'old' });
  useChatStore.getState().setMessages(MAIN_CHAT_BUCKET, []);
  useChatStore.getState().addMessage(MAIN_CHAT_BUCKET, { role: 'user', content: 'Hello' });
  await useSessionStore.getState().createSession('main-chat');

  vi.resetModules();
  const restarted = await import('./session-store.ts');
  const { useChatStore: chat } = await import('../chat/chat-store.ts');
  await restarted.useSessionStore.getState().switchSession('main-chat', 'old');
  const contents = chat
    .getState()
    .getMessages(MAIN_CHAT_BUCKET)
    .map(({ content }) => content);
  expect(contents).toEqual(['Hello', 'This turn was interrupted']);
  await restarted.useSessionStore.getState().deleteSession('main-chat', 'old');
  expect([...storage.values()].join()).not.toContain('Hello');
});

test.each([
  ['old', 'Stored'],
  ['another', 'Hi'],
])('after a restart, the stored chat of the session "%s" shows "%s"', async (shown, first) => {
  vi.stubGlobal('localStorage', new MemoryStorage());
  onTestFinished(() => void vi.unstubAllGlobals());
  useSessionStore.setState({ activeSessionId: null });
  useSessionStore.setState({ activeSessionId: shown });

  vi.resetModules();
  const { useSessionStore: restarted } = await import('./session-store.ts');
  const { useChatStore: chat } = await import('../chat/chat-store.ts');
  chat.getState().addMessage(MAIN_CHAT_BUCKET, { role: 'user', content: 'Stored' });
  restarted.setState({ currentAppId: 'main-chat' });
  await restarted.getState().fetchSessions('main-chat');
  expect(chat.getState().getMessages(MAIN_CHAT_BUCKET)[0]?.content).toBe(first);
});
