import { useEffect } from 'react';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { restoreDraft, saveDraft } from '../../../store/chat/main-chat-input.ts';

/** Drafts longer than this are saved with a debounce instead of on every keystroke. */
const maxImmediateLength = 10_000;
const debounceMs = 300;

/** Persists the draft across reloads and restarts. */
export function usePersistedDraft(): void {
  useEffect(() => {
    restoreDraft();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const stop = useChatStore.subscribe((now, before) => {
      if (now.inputText === before.inputText) return;
      clearTimeout(timer);
      if (now.inputText.length > maxImmediateLength) timer = setTimeout(saveDraft, debounceMs);
      else saveDraft();
    });
    return () => {
      stop();
      clearTimeout(timer);
      saveDraft();
    };
  }, []);
}
