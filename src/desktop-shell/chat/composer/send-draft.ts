// Sends the draft, either as a slash command or as a message to the agent.
import { useEffect, useRef } from 'react';
import { sendMessage } from '../../../bridge/send-message.ts';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { t } from '../../../store/translate.ts';
import { mayLeaveSession, startSession } from '../../sessions/change-session.ts';
import { parseNewSessionCommand } from './slash-commands.ts';

const SEND_DEBOUNCE_MS = 2000;

/**
 * Each pane enforces a minimum interval between messages. An early message stays in the draft and
 * is sent when the interval ends, unless the user edits it.
 */
export function useSendDraft(agentId: string, appId?: string): () => void {
  const lastSendAt = useRef(0);
  const nextTry = useRef<ReturnType<typeof setTimeout>>(undefined);
  const isStartingSession = useRef(false);

  const startNewSession = async (title: string | undefined) => {
    if (!(await mayLeaveSession())) return;
    isStartingSession.current = true;
    const { setInputText, addMessage } = useChatStore.getState();
    setInputText('');
    try {
      const sessionId = await startSession(appId, title);
      const content = sessionId
        ? t('composer.sessionCreated', { sessionId })
        : t('composer.sessionFailed');
      addMessage(agentId, { role: 'assistant', content });
    } catch (error) {
      console.warn('[ChatView] new session failed:', error);
    } finally {
      isStartingSession.current = false;
    }
  };

  const sendDraft = () => {
    clearTimeout(nextTry.current);
    const { inputText, setInputText } = useChatStore.getState();
    const text = inputText.trim();
    if (!text || isStartingSession.current) return;
    const command = parseNewSessionCommand(text);
    if (command) return void startNewSession(command.title);

    const now = Date.now();
    const pauseMs = lastSendAt.current + SEND_DEBOUNCE_MS - now;
    if (pauseMs > 0) {
      const isUnchanged = () => useChatStore.getState().inputText === inputText;
      nextTry.current = setTimeout(() => isUnchanged() && sendDraft(), pauseMs);
      return;
    }
    lastSendAt.current = now;
    setInputText('');
    void sendMessage(text, agentId, appId);
  };
  useEffect(() => () => clearTimeout(nextTry.current), []);
  return sendDraft;
}
