import { useChatStore } from '../../store/chat/chat-store.ts';
import { MAIN_CHAT_BUCKET } from '../../store/chat/message.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';

/** Gives each app, and the main chat, its own composer text and element chips. */
export function moveComposerInputWithSelection(): () => void {
  return useUIStore.subscribe(({ selectedAppId: to }, { selectedAppId: from }) => {
    if (to === from) return;
    useChatStore.getState().switchAppInput(from ?? MAIN_CHAT_BUCKET, to ?? MAIN_CHAT_BUCKET);
  });
}
