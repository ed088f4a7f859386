import { useChatStore } from '../../store/chat/chat-store.ts';
import { restoreDraft, storeDraft } from '../../store/chat/main-chat-input.ts';
import { MAIN_CHAT_BUCKET } from '../../store/chat/message.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';

/** Gives each app, and the main chat, its own composer text and element chips. */
export function moveComposerInputWithSelection(): () => void {
  // An app may be opened before the composer is there.
  restoreDraft();
  return useUIStore.subscribe(({ selectedAppId: to }, { selectedAppId: from }) => {
    if (to === from) return;
    if (!from) storeDraft();
    useChatStore.getState().switchAppInput(from ?? MAIN_CHAT_BUCKET, to ?? MAIN_CHAT_BUCKET);
  });
}
