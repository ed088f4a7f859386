import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { desktopAPI } from '../desktop-api.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { editChatAgentId, MAIN_CHAT_BUCKET } from '../store/chat/message.ts';
import { t } from '../store/translate.ts';
import { useUIStore } from '../store/ui/ui-store.ts';

/** Asks whether to resume an interrupted run. The question survives a reload. */
export async function offerResume(
  appId: string,
  agentId = appId === MAIN_CHAT_APP_ID ? MAIN_CHAT_BUCKET : editChatAgentId(appId),
): Promise<void> {
  useKivoAgentBridge.setState({ resumableAppId: appId });
  useChatStore.getState().save();
  const hasWork = await desktopAPI()
    ?.kivoagentHasInterruptedWork?.(appId)
    .catch(() => true);
  // The user may have gone on.
  if (useKivoAgentBridge.getState().resumableAppId !== appId) return;
  useUIStore.getState().askInTurn({
    id: `resume-${appId}`,
    type: 'pause',
    title: t('bridge.runInterrupted'),
    options: [
      { id: 'resume', label: t('bridge.continueRun') },
      hasWork
        ? { id: 'restart', label: t('bridge.discardRun'), variant: 'danger' }
        : { id: 'restart', label: t('bridge.startNew') },
      { id: 'cancel', label: t('bridge.cancel') },
    ],
    meta: { action: 'resume', appId, agentId },
  });
}
