// Sends the draft, either as a slash command or as a message to the agent.
import { useRef } from 'react';
import { sendMessage } from '../../../bridge/send-message.ts';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { t } from '../../../store/translate.ts';
import { mayLeaveSession, startSession } from '../../sessions/change-session.ts';
import { parseNewSessionCommand } from './slash-commands.ts';

const SEND_DEBOUNCE_MS = 2000;

/** A send within the debounce time of the pane's last one does nothing, and the draft stays. */
export function useSendDraft(agentId: string, appId?: string): () => void {
  const lastSendAt = useRef(0);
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

  return () => {
    const { inputText, setInputText } = useChatStore.getState();
    const text = inputText.trim();
    if (!text || isStartingSession.current) return;
    const command = parseNewSessionCommand(text);
    if (command) return void startNewSession(command.title);

    const now = Date.now();
    if (now - lastSendAt.current < SEND_DEBOUNCE_MS) return;
    lastSendAt.current = now;
    setInputText('');
    void sendMessage(text, agentId, appId);
  };
}
