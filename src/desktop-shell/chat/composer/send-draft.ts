// Sends the draft, either as a slash command or as a message to the agent.
import { useRef } from 'react';
import { sendMessage } from '../../../bridge/send-message.ts';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { t } from '../../../store/translate.ts';
import { mayLeaveSession, startSession } from '../../sessions/change-session.ts';
import { sendFromMainChat } from '../main-chat-create-handoff.ts';
import { parseNewSessionCommand } from './slash-commands.ts';

const SEND_DEBOUNCE_MS = 2000;

export interface ChatPane {
  /** The chat of this pane. */
  agentId: string;
  /** The app that this chat belongs to; undefined in the main chat. */
  appId?: string;
  /** Takes what the user sends in place of the agent, `/new` included. */
  onSendOverride?(text: string, agentId: string): void;
}

/** A send within the debounce time of the pane's last one does nothing, and the draft stays. */
export function useSendDraft({ agentId, appId, onSendOverride }: ChatPane): () => void {
  const lastSendAt = useRef(Number.NEGATIVE_INFINITY);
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

  const send = (text: string) =>
    onSendOverride ? onSendOverride(text, agentId) : void sendMessage(text, agentId, appId);

  return () => {
    const { inputText, setInputText, pendingUserReport, setPendingFeedback } =
      useChatStore.getState();
    const text = inputText.trim();
    if (!(text || pendingUserReport) || isStartingSession.current) return;
    const command = !onSendOverride && parseNewSessionCommand(text);
    if (command) return void startNewSession(command.title);

    // Not the time of day: after the clock was set back, nothing could be sent for as long.
    const now = performance.now();
    if (now - lastSendAt.current < SEND_DEBOUNCE_MS) return;
    lastSendAt.current = now;
    setInputText('');
    if (!pendingUserReport) {
      return appId || onSendOverride ? send(text) : void sendFromMainChat(text, agentId);
    }
    setPendingFeedback(null);
    void import('./quality-report.ts')
      .then(({ prepareReport }) => prepareReport(pendingUserReport, text))
      .then(send);
  };
}
