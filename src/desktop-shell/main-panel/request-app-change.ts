import { sendMessage } from '../../bridge/send-message.ts';
import { MAIN_CHAT_BUCKET } from '../../store/chat/message.ts';
import { showChat } from '../sessions/change-session.ts';

/** Asks the agent to change an app, and shows the chat in which it answers. */
export function requestAppChange(appId: string, request: string): Promise<void> {
  showChat();
  return sendMessage(request, MAIN_CHAT_BUCKET, appId, 'update');
}
