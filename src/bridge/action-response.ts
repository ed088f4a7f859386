// The user's answer to a card or a gate, sent to the agent as a hidden message.
import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';
import { MAIN_CHAT_BUCKET } from '../store/chat/message.ts';
import { actionResponseMarker } from './markers.ts';
import { dispatchRun } from './run-dispatch.ts';

/** False when there is no chat to answer in. */
export function sendActionResponse(
  payload: object,
  options: { appId?: string | undefined; agentId?: string | undefined } = {},
): boolean {
  const { pendingInputRequest, activeAppId } = useKivoAgentBridge.getState();
  const appId = options.appId || pendingInputRequest?.appId || activeAppId || MAIN_CHAT_APP_ID;
  const agentId =
    options.agentId ||
    pendingInputRequest?.agentId ||
    (appId === MAIN_CHAT_APP_ID ? MAIN_CHAT_BUCKET : undefined);
  if (!agentId) {
    console.warn('[kivoagent-action-response] missing agentId; action response dropped');
    return false;
  }
  void dispatchRun({
    message: actionResponseMarker(payload),
    appId,
    op: 'chat',
    agentId,
    source: 'system',
    isAnswer: true,
    allowWhilePaused: true,
  });
  return true;
}
