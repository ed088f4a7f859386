import { desktopAPI } from '../../desktop-api.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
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
    const { restoreLiveRoute } = await import('../../model-config/restore-route.ts');
    await restoreLiveRoute();
  } catch (error) {
    console.warn('[storage] recovery failed:', error);
  }
}
