// Connects the main chat to the bus for as long as the page lives.
import { MAIN_PARTICIPANT } from '../../../contracts/a2a/records.ts';
import { useKivoAgentBridge } from '../../store/bridge-store.ts';
import { ChatProjection } from './a2a-chat-projection.ts';
import { listA2AEvents, listA2APending, subscribeA2AEvents } from './a2a-client.ts';
import { tellUntoldExchanges } from './a2a-synthetic-inject.ts';
import { listCards } from './chat-cards.ts';
import { MainChatTasks } from './main-chat-tasks.ts';
import { keepParticipantsInSync } from './participants.ts';

/** Needs the stored chats and apps to be loaded. */
export async function startA2A(): Promise<void> {
  const projection = new ChatProjection();
  const tasks = new MainChatTasks();
  subscribeA2AEvents((event) => {
    projection.onEvent(event);
    if (event.type === 'message') tasks.take(event.envelope);
    if (event.type === 'completion') tasks.end(event.completion.messageId);
  });
  useKivoAgentBridge.subscribe(({ sending, engineStatus }, before) => {
    const hasEnded = before.sending && !sending;
    if (hasEnded) tasks.forwardFollowup();
    const hasStarted = engineStatus === 'running' && before.engineStatus !== 'running';
    if (hasEnded || hasStarted) void tellUntoldExchanges();
  });
  keepParticipantsInSync();
  const messageIds = listCards().flatMap(({ a2aSource }) => a2aSource?.messageId ?? []);
  const [journal, pending] = await Promise.all([
    listA2AEvents({ messageIds }),
    listA2APending(MAIN_PARTICIPANT),
  ]);
  projection.replay(journal);
  for (const envelope of pending) tasks.take(envelope);
}
