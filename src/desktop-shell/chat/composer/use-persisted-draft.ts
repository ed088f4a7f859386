import { useEffect } from 'react';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { readPreference, writePreference } from '../../../store/ui/preferences.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';

const DRAFT_KEY = 'kivostrell-draft';
/** Drafts longer than this are saved with a debounce instead of on every keystroke. */
const maxImmediateLength = 10_000;
const debounceMs = 300;

export const saveDraft = () =>
  writePreference(DRAFT_KEY, useChatStore.getState().inputText || null);

/** Persists the draft across reloads and restarts. */
export function usePersistedDraft(): void {
  useEffect(() => {
    const { inputText, setInputText } = useChatStore.getState();
    if (!inputText) setInputText(readPreference(DRAFT_KEY) ?? '');
    const save = () => {
      // While an app is selected, the input is that app's and the chat's draft is set aside.
      if (!useUIStore.getState().selectedAppId) saveDraft();
    };
    let timer: ReturnType<typeof setTimeout> | undefined;
    const stop = useChatStore.subscribe((now, before) => {
      if (now.inputText === before.inputText) return;
      clearTimeout(timer);
      if (now.inputText.length > maxImmediateLength) timer = setTimeout(save, debounceMs);
      else save();
    });
    return () => {
      stop();
      clearTimeout(timer);
      save();
    };
  }, []);
}
