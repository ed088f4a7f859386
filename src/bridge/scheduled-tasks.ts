// Does what the user has had the agent schedule, as a message of its own in the main chat.
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import type { Pushes } from '../../contracts/ipc/index.ts';
import { desktopAPI } from '../desktop-api.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET, newMessageId } from '../store/chat/message.ts';
import { dispatchRun, runs } from './run-dispatch.ts';

export function initScheduledTaskListener(): void {
  desktopAPI()?.kivoagentOnTaskDue?.((due) => onceAnswered(() => begin(due)));
}

function begin({ message, holdsOthersText }: Pushes['kivoagent:task-due']): void {
  const messageId = newMessageId();
  const shown = { id: messageId, role: 'user' as const, content: message };
  useChatStore.getState().addMessage(MAIN_CHAT_BUCKET, shown);
  void dispatchRun({
    message,
    appId: MAIN_CHAT_APP_ID,
    agentId: MAIN_CHAT_BUCKET,
    source: 'chat',
    messageId,
    runContext: { source: 'main-chat' },
    holdsAppText: holdsOthersText,
  });
}

/** A message would count as the answer to the question that the chat has asked. */
function onceAnswered(act: () => void): void {
  if (!runs.isPaused(MAIN_CHAT_APP_ID)) {
    act();
    return;
  }
  const stop = useKivoAgentBridge.subscribe(() => {
    if (runs.isPaused(MAIN_CHAT_APP_ID)) return;
    stop();
    act();
  });
}
