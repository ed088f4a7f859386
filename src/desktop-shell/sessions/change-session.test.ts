import { expect, test } from 'vitest';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../../store/chat/message.ts';
import { useSessionStore } from '../../store/sessions/session-store.ts';
import { startSessionFromList } from './change-session.ts';

test('a conversation with nothing but notices is used again, with its draft', async () => {
  const { addMessage, setInputText, getMessages } = useChatStore.getState();
  const session = { sessionId: 'unused', title: '', created: '', updated: '', messageCount: 0 };
  useSessionStore.setState({
    activeSessionId: 'unused',
    sessions: [{ ...session, archived: false }],
  });
  addMessage(MAIN_CHAT_BUCKET, { role: 'assistant', content: 'An app was imported' });
  setInputText('Half a thought');
  await startSessionFromList();
  expect(useSessionStore.getState().activeSessionId).toBe('unused');
  expect(useChatStore.getState().inputText).toBe('Half a thought');
  expect(getMessages(MAIN_CHAT_BUCKET)).toEqual([]);
});
