import { useChatStore } from '../../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../../store/chat/message.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { saveDraft } from '../chat/composer/use-persisted-draft.ts';

/** Gives each app, and the main chat, its own composer text and element chips. */
export function moveComposerInputWithSelection(): () => void {
  return useUIStore.subscribe(({ selectedAppId: to }, { selectedAppId: from }) => {
    if (to === from) return;
    useChatStore.getState().switchAppInput(from ?? MAIN_CHAT_BUCKET, to ?? MAIN_CHAT_BUCKET);
  });
}

/** For a send that began in the main chat: the user may have opened an app while its files uploaded. */
export function withMainChatInput(work: () => void): void {
  const { selectedAppId } = useUIStore.getState();
  const { switchAppInput } = useChatStore.getState();
  if (selectedAppId) switchAppInput(selectedAppId, MAIN_CHAT_BUCKET);
  work();
  if (!selectedAppId) return;
  // No draft is saved while an app is selected, so the sent text would be back after a restart.
  saveDraft();
  switchAppInput(MAIN_CHAT_BUCKET, selectedAppId);
}
