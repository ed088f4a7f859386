import { useEffect } from 'react';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { readPreference, writePreference } from '../../../store/ui/preferences.ts';

const DRAFT_KEY = 'kivostrell-draft';
/** A longer text is not written again for every letter. */
const shortLength = 10_000;
const quietMs = 300;

/** What somebody was writing is still there after a reload or a restart. */
export function useKeptDraft(): void {
  useEffect(() => {
    const { inputText, setInputText } = useChatStore.getState();
    if (!inputText) setInputText(readPreference(DRAFT_KEY) ?? '');
    const save = () => writePreference(DRAFT_KEY, useChatStore.getState().inputText || null);
    let timer: ReturnType<typeof setTimeout> | undefined;
    const stop = useChatStore.subscribe((now, before) => {
      if (now.inputText === before.inputText) return;
      clearTimeout(timer);
      if (now.inputText.length > shortLength) timer = setTimeout(save, quietMs);
      else save();
    });
    return () => {
      stop();
      clearTimeout(timer);
      save();
    };
  }, []);
}
