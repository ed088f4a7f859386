// Switching between conversations. Leaving one aborts the agent's run in it, so the user is asked
// first.
import { flushSync } from 'react-dom';
import { create } from 'zustand';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { resetConversationState, runs, stopRun } from '../../bridge/run-dispatch.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../../store/chat/message.ts';
import {
  draftIdOf,
  isMainChatAnswering,
  useSessionStore,
} from '../../store/sessions/session-store.ts';
import { t } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { focusComposer } from '../chat/composer/focus.ts';

interface LeaveConfirmation {
  /** Set while the confirmation dialog is open. */
  answer: ((mayLeave: boolean) => void) | null;
}

export const useLeaveConfirmation = create<LeaveConfirmation>(() => ({ answer: null }));

/** False when the user chooses to let the agent keep working. */
export async function mayLeaveSession(): Promise<boolean> {
  // A message that waits would be sent to the next conversation.
  if (!isMainChatWorking() && !runs.waiting.has(MAIN_CHAT_BUCKET)) return true;
  useLeaveConfirmation.getState().answer?.(false);
  const mayLeave = await new Promise<boolean>((answer) =>
    useLeaveConfirmation.setState({ answer }),
  );
  useLeaveConfirmation.setState({ answer: null });
  if (mayLeave) stopMainChat();
  return mayLeave;
}

/** The result of a repair goes to the conversation that ordered the app, so that one must stay open. */
const isMainChatWorking = () =>
  isMainChatAnswering() || runs.current?.orderedIn?.agentId === MAIN_CHAT_BUCKET;

/** Another chat's run goes on. */
function stopMainChat(): void {
  if (isMainChatWorking()) stopRun();
  else runs.waiting.drop(MAIN_CHAT_BUCKET);
}

/** The new session's id, or null when it could not be created. */
export async function startSession(
  appId = MAIN_CHAT_APP_ID,
  title?: string,
): Promise<string | null> {
  resetConversationState();
  return useSessionStore.getState().createSession(appId, title);
}

/** Reuses the current conversation, and its draft, if the user has not said anything in it. */
export async function startSessionFromList(): Promise<void> {
  if (!(await mayLeaveSession())) return;
  showChat();
  if (isChatNew()) return useChatStore.getState().clearMessages(MAIN_CHAT_BUCKET);
  // What the user types now is for the next conversation.
  focusComposer();
  if (await startSession()) return;
  const content = t('sessions.newSessionFailed');
  useChatStore.getState().addMessage(MAIN_CHAT_BUCKET, { role: 'assistant', content });
}

function isChatNew(): boolean {
  const { sessions, activeSessionId } = useSessionStore.getState();
  const active = sessions.find(({ sessionId }) => sessionId === activeSessionId);
  const isUnused = !active || (active.messageCount === 0 && !active.title);
  const messages = useChatStore.getState().getMessages(MAIN_CHAT_BUCKET);
  // The shell adds notices by itself, for example that an import has finished.
  return isUnused && !messages.some(({ role }) => role === 'user');
}

/** `onShown` is called before the conversation has been read. */
export async function openSession(sessionId: string, onShown?: () => void): Promise<void> {
  const { switchSession } = useSessionStore.getState();
  const isOther = sessionId !== draftIdOf(useSessionStore.getState());
  if (isOther && !(await mayLeaveSession())) return;
  // First, so that the composer holds the chat's draft again, and not a selected app's.
  showChat();
  onShown?.();
  if (!isOther) return;
  resetConversationState();
  await switchSession(MAIN_CHAT_APP_ID, sessionId);
}

export async function removeSession(
  sessionId: string,
  how: 'archiveSession' | 'deleteSession',
): Promise<void> {
  const { activeSessionId, [how]: remove } = useSessionStore.getState();
  const isCurrent = sessionId === activeSessionId;
  if (isCurrent) {
    // The deletion was already confirmed, so abort the run without asking again.
    if (how === 'deleteSession') stopMainChat();
    else if (!(await mayLeaveSession())) return;
    resetConversationState();
  }
  const position = listedRows().findIndex((row) => row.dataset.session === sessionId);
  await remove(MAIN_CHAT_APP_ID, sessionId);
  setTimeout(() => {
    const rows = listedRows();
    const next = rows[position] ?? rows.at(-1);
    // Focus the composer when another chat is now shown, or when no row is left.
    if (isCurrent || !next) focusComposer();
    else next.focus();
  });
}

const listedRows = () =>
  [...document.querySelectorAll<HTMLElement>('[data-session]')].filter((row) =>
    row.checkVisibility(),
  );

/**
 * Renders at once, so that the caller can focus the message field. On a busy computer, the user's next keys
 * already wait, and would come before a timer.
 */
export const showChat = (agentId = MAIN_CHAT_BUCKET) =>
  flushSync(() => useUIStore.getState().selectAgent(agentId));
