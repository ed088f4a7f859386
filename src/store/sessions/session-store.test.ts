import { expect, onTestFinished, test, vi } from 'vitest';
import { MemoryStorage } from '../../../testing/memory-storage.ts';
import { useChatStore } from '../chat/chat-store.ts';
import { editChatAgentId, MAIN_CHAT_BUCKET } from '../chat/message.ts';
import { useUIStore } from '../ui/ui-store.ts';
import { useSessionStore } from './session-store.ts';

const sessions: unknown[] = [];
let canCreate = true;
let activeSessionId = 'old';
vi.mock('../../desktop-api.ts', () => ({
  desktopAPI: () => ({
    kivoagentSessionCreate: async () => {
      if (canCreate) activeSessionId = 'new';
      return { ok: canCreate, sessionId: 'new' };
    },
    kivoagentSessionSwitch: async (_appId: string, sessionId: string) => {
      activeSessionId = sessionId;
      return { ok: true };
    },
    kivoagentSessionDelete: async () => ({ ok: true }),
    kivoagentSessionList: async () => ({ sessions, activeSessionId }),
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

test('what is typed while a conversation is being opened is for that one', async () => {
  const { createSession, switchSession } = useSessionStore.getState();
  const { setInputText } = useChatStore.getState();
  const draft = () => useChatStore.getState().inputText;
  const write = async (text: string, opened: Promise<unknown>) => {
    setInputText(text);
    await opened;
    return draft();
  };
  useSessionStore.setState({ activeSessionId: 'first' });
  setInputText('Half a thought');
  canCreate = false;
  expect(await write('Hello', createSession('main-chat'))).toBe('Half a thought');
  canCreate = true;
  const created = createSession('main-chat');
  expect(draft()).toBe('Hello');
  expect(await write('Hello there', created)).toBe('Hello there');
  expect(await write('Good morning', switchSession('main-chat', 'third'))).toBe('Good morning');
  await switchSession('main-chat', 'first');
  expect(draft()).toBe('Half a thought');
  expect(useSessionStore.getState().opening).toBeNull();
});

test('a conversation shows its own messages, and what was sent to it while it was being opened', async () => {
  const { createSession, switchSession } = useSessionStore.getState();
  const { addMessage, getMessages, setMessages } = useChatStore.getState();
  const send = async (content: string) => {
    await useSessionStore.getState().opening?.isOver;
    addMessage(MAIN_CHAT_BUCKET, { role: 'user', content });
  };
  const shown = () => getMessages(MAIN_CHAT_BUCKET).map(({ content }) => content);
  for (const sessionId of ['first', 'second', 'third']) {
    sessions.push({ sessionId, updated: new Date(0).toISOString() });
  }
  onTestFinished(() => void sessions.splice(0));
  useSessionStore.setState({ activeSessionId: 'first', currentAppId: 'main-chat' });
  setMessages(MAIN_CHAT_BUCKET, []);
  await send('To the first');
  await Promise.all([createSession('main-chat'), send('To the new one')]);
  expect(shown()).toEqual(['To the new one']);
  // The user clicks one, but then another.
  await Promise.all([switchSession('main-chat', 'second'), switchSession('main-chat', 'third')]);
  await switchSession('main-chat', 'second');
  expect(shown()).toEqual(['Hi', 'This turn was interrupted']);
  await Promise.all([switchSession('main-chat', 'first'), send('Again to the first')]);
  expect(shown()).toEqual(['To the first', 'This turn was interrupted', 'Again to the first']);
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
