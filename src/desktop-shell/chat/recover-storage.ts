import { desktopAPI } from '../../desktop-api.ts';
import { useChatStore } from '../../store/chat/chat-store.ts';
import { readPreference, writePreference } from '../../store/ui/preferences.ts';

const MARK_KEY = 'kivostrell-storage-mark';

/** If local storage was lost, brings back what the main process still has. Never fails. */
export async function recoverLostStorage(): Promise<void> {
  const isMarked = readPreference(MARK_KEY) !== null;
  if (!isMarked) writePreference(MARK_KEY, '1');
  try {
    if (!(await desktopAPI()?.takeWebStorageLoss?.(isMarked))) return;
    // Once the engine runs, its transcript replaces what is left of the main chat.
    useChatStore.setState({ isBehind: true });
    const { restoreLiveRoute } = await import('../../model-config/restore-route.ts');
    await restoreLiveRoute();
  } catch (error) {
    console.warn('[storage] recovery failed:', error);
  }
}
