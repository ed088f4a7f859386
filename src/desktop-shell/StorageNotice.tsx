import { useChatStore } from '../store/chat/chat-store.ts';
import { useT } from '../store/ui/ui-store.ts';

/** The chats are still whole on the screen, but a part of them would be missing after a restart. */
export function StorageNotice() {
  const t = useT();
  const isFull = useChatStore((state) => state.isStorageFull);
  if (!isFull) return null;
  return (
    <div
      role="alert"
      className="flex items-center gap-4 border-b border-line bg-raised px-6 py-3 text-sm"
    >
      <p className="flex-1">{t.storageFull}</p>
      <button
        type="button"
        className="quiet-button shrink-0"
        onClick={useChatStore.getState().saveNewest}
      >
        {t.makeRoom}
      </button>
    </div>
  );
}
