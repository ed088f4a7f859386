import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { offerResume } from '../../bridge/resume-offer.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { useKivoAgentBridge } from '../../store/bridge-store.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../../store/chat/message.ts';
import { countSave, readSaveCount } from '../../store/chat/save-count.ts';

/**
 * If local storage was lost, or its last changes were, brings back what the main process still has.
 * Call it before anything is saved. Never fails.
 */
export async function recoverLostStorage(): Promise<void> {
  const hasLoss = desktopAPI()?.takeWebStorageLoss?.(readSaveCount());
  countSave();
  try {
    if (!(await hasLoss)) return;
    // Once the engine runs, its transcript replaces what is left of the main chat.
    useChatStore.setState({ isBehind: true });
    const stopWaiting = useChatStore.subscribe(({ isBehind }) => {
      if (isBehind) return;
      stopWaiting();
      offerResumeOfLostRun();
    });
    const { restoreLiveRoute } = await import('../../model-config/restore-route.ts');
    await restoreLiveRoute();
  } catch (error) {
    console.warn('[storage] recovery failed:', error);
  }
}

/** What local storage knew of the run in flight may be lost too. Then only its question is left. */
function offerResumeOfLostRun(): void {
  const { sending, resumableAppId } = useKivoAgentBridge.getState();
  const last = useChatStore.getState().getMessages(MAIN_CHAT_BUCKET).at(-1);
  const isCutOff = last?.role === 'user' || last?.badges?.partial;
  if (isCutOff && !sending && !resumableAppId) offerResume(MAIN_CHAT_APP_ID);
}
