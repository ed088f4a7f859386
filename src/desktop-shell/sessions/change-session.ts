// Going from one conversation to another. The chat shows the one that the agent works in, so its work
// ends when people leave it; they are asked first.
import { create } from 'zustand';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { useKivoAgentBridge } from '../../bridge/bridge-store.ts';
import { ensureEngine, resetConversationState, sendAbort } from '../../bridge/run-dispatch.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../../store/chat/message.ts';
import { useSessionStore } from '../../store/sessions/session-store.ts';
import { getT, useUIStore } from '../../store/ui/ui-store.ts';
import { focusComposer } from '../chat/composer/focus.ts';

interface LeaveQuestion {
  /** Set while people are asked whether the agent's work may end. */
  answer: ((mayLeave: boolean) => void) | null;
}

export const useLeaveQuestion = create<LeaveQuestion>(() => ({ answer: null }));

/** False when somebody prefers to let the agent work on. */
export async function mayLeaveSession(): Promise<boolean> {
  if (!isAgentWorking()) return true;
  useLeaveQuestion.getState().answer?.(false);
  const mayLeave = await new Promise<boolean>((answer) => useLeaveQuestion.setState({ answer }));
  useLeaveQuestion.setState({ answer: null });
  if (mayLeave) sendAbort();
  return mayLeave;
}

function isAgentWorking(): boolean {
  const { sending, activeAgentId } = useKivoAgentBridge.getState();
  return sending && activeAgentId === MAIN_CHAT_BUCKET;
}

/** The new session's id, or nothing when there is none. */
export async function startSession(
  appId = MAIN_CHAT_APP_ID,
  title?: string,
): Promise<string | null> {
  if (!(await ensureEngine())) return null;
  resetConversationState();
  return useSessionStore.getState().createSession(appId, title);
}

/** An empty conversation without a name is as good as a new one. */
export async function startSessionFromList(): Promise<void> {
  if (!(await mayLeaveSession())) return;
  showChat();
  if (isChatNew() || (await startSession())) return;
  const content = getT().newSessionFailed;
  useChatStore.getState().addMessage(MAIN_CHAT_BUCKET, { role: 'assistant', content });
}

function isChatNew(): boolean {
  const { sessions, activeSessionId } = useSessionStore.getState();
  const active = sessions.find(({ sessionId }) => sessionId === activeSessionId);
  const isUnused = !active || (active.messageCount === 0 && !active.title);
  return isUnused && useChatStore.getState().getMessages(MAIN_CHAT_BUCKET).length === 0;
}

export async function openSession(sessionId: string): Promise<void> {
  const { activeSessionId, switchSession } = useSessionStore.getState();
  if (sessionId !== activeSessionId) {
    if (!(await mayLeaveSession())) return;
    resetConversationState();
    await switchSession(MAIN_CHAT_APP_ID, sessionId);
  }
  showChat();
}

export async function removeSession(
  sessionId: string,
  how: 'archiveSession' | 'deleteSession',
): Promise<void> {
  const { activeSessionId, [how]: remove } = useSessionStore.getState();
  const isCurrent = sessionId === activeSessionId;
  if (isCurrent) {
    // Who deletes it has said that nothing of it shall stay, the agent's work included.
    if (how === 'deleteSession' && isAgentWorking()) sendAbort();
    else if (!(await mayLeaveSession())) return;
    resetConversationState();
  }
  const position = listedRows().findIndex((row) => row.dataset.session === sessionId);
  await remove(MAIN_CHAT_APP_ID, sessionId);
  setTimeout(() => {
    const rows = listedRows();
    const next = rows[position] ?? rows.at(-1);
    // Another chat has taken its place, or there is none left to go on from.
    if (isCurrent || !next) focusComposer();
    else next.focus();
  });
}

const listedRows = () =>
  [...document.querySelectorAll<HTMLElement>('[data-session]')].filter((row) =>
    row.checkVisibility(),
  );

export const showChat = () => useUIStore.getState().selectAgent(MAIN_CHAT_BUCKET);
