import { Button } from '@kivostrell/ui';
import { useChatStore } from '../store/chat/chat-store.ts';
import { useT } from '../store/translate.ts';

/** Warns that storage is full: the chats on screen are complete, but not all of them are saved. */
export function StorageNotice() {
  const t = useT();
  const isFull = useChatStore((state) => state.isStorageFull);
  if (!isFull) return null;
  return (
    <div
      role="alert"
      className="flex items-center gap-4 border-b border-line bg-raised px-6 py-3 text-sm"
    >
      <p className="flex-1">{t('shell.storageFull')}</p>
      <Button onClick={useChatStore.getState().saveNewest}>{t('shell.makeRoom')}</Button>
    </div>
  );
}
