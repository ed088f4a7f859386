import { expect, test, vi } from 'vitest';
import { openShellStorage } from '../../../testing/memory-storage.ts';
import { useSessionStore } from '../sessions/session-store.ts';
import { useChatStore } from './chat-store.ts';

const main = 'kivoagent-1';
const chat = () => useChatStore.getState();
const texts = () =>
  chat()
    .getMessages(main)
    .map(({ content }) => content);

test('messages added before hydration or while a session loads are kept', async () => {
  const old = { id: 'a', role: 'user', content: 'Old', timestamp: '' };
  const storage = openShellStorage();
  storage.setItem('kivostrell-chat-messages', JSON.stringify({ [main]: [old] }));
  vi.stubGlobal('localStorage', storage);
  globalThis.__KIVOSTRELL_MAIN_CHAT_INLINE__ = true;
  const stored = () => storage.getItem('kivostrell-chat-messages');
  chat().addMessage(main, { role: 'user', content: 'Early' });
  expect(stored()).not.toContain('Early');
  chat().hydrateFromStorage();
  expect(texts()).toEqual(['Old', 'Early']);
  expect(stored()).toContain('Early');

  const { promise: history, resolve: load } = Promise.withResolvers<object>();
  const readHistory = vi.fn(() => history);
  vi.stubGlobal('desktopAPI', {
    kivoagentSessionSwitch: async () => ({ ok: true }),
    kivoagentSessionList: async () => ({ sessions: [], activeSessionId: 's' }),
    kivoagentSessionHistory: readHistory,
  });
  const switched = useSessionStore.getState().switchSession('main-chat', 's');
  await vi.waitFor(() => expect(readHistory).toHaveBeenCalled());
  chat().addMessage(main, { role: 'user', content: 'Quick' });
  load({ ok: true, messages: [{ role: 'assistant', content: 'Of this session' }] });
  await switched;
  expect(texts()).toEqual(['Of this session', 'Quick']);

  vi.stubGlobal('desktopAPI', {
    kivoagentSessionSwitch: async () => ({ ok: true }),
    kivoagentSessionList: async () => ({ sessions: [], activeSessionId: 'unreadable' }),
    kivoagentSessionHistory: async () => ({ ok: false, messages: [], error: 'EIO' }),
  });
  await useSessionStore.getState().switchSession('main-chat', 'unreadable');
  expect(texts()).toEqual(['This conversation could not be read: EIO']);
});

test("a marker that an answer left unfinished doesn't swallow the next one", () => {
  const bucket = 'edit:app.a';
  for (const text of ['One <!--KIVO_STEP:{"a', 'Two']) {
    chat().markNewTurn(bucket);
    chat().appendDelta(bucket, text);
  }
  const answers = chat().getMessages(bucket);
  expect(answers.map(({ content }) => content)).toEqual(['One ', 'Two']);
});

test('a report that is being sent is not sent again, and a failed one can be', async () => {
  const { showFeedbackPreview, submitPendingFeedback } = chat();
  const report = { user_request: 'It froze', _redactionRate: 0, _heavilyRedacted: false };
  showFeedbackPreview('reports', 'f', report);
  const submit = vi.fn(async () => ({ ok: false }));
  await Promise.all([submitPendingFeedback('f', submit), submitPendingFeedback('f', submit)]);
  expect([submit.mock.calls.length, chat().feedbackStatus.f]).toEqual([1, 'failed']);
  await submitPendingFeedback('f', async () => ({ ok: true }));
  expect(chat().getMessages('reports')[0]?.content).toBe('<!--KIVO_FEEDBACK_SENT-->');
});
