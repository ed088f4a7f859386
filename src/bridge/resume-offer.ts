import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { editChatAgentId, MAIN_CHAT_BUCKET } from '../store/chat/message.ts';
import { getT, useUIStore } from '../store/ui/ui-store.ts';
import { useKivoAgentBridge } from './bridge-store.ts';

/** Asks whether a run that broke off may go on. The question outlives a reload. */
export function offerResume(
  appId: string,
  agentId = appId === MAIN_CHAT_APP_ID ? MAIN_CHAT_BUCKET : editChatAgentId(appId),
): void {
  const { runInterrupted, continueRun, restartRun, cancel } = getT();
  useKivoAgentBridge.setState({ resumableAppId: appId });
  useChatStore.getState().save();
  useUIStore.getState().setActiveGate({
    id: `resume-${appId}`,
    type: 'pause',
    title: runInterrupted,
    options: [
      { id: 'resume', label: continueRun },
      { id: 'restart', label: restartRun },
      { id: 'cancel', label: cancel, variant: 'danger' },
    ],
    meta: { action: 'resume', appId, agentId },
  });
}
