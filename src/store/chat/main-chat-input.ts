// The main chat's draft. While an app is selected, the composer's input is that app's, and the draft is
// set aside.
import { readPreference, writePreference } from '../ui/preferences.ts';
import { useUIStore } from '../ui/ui-store.ts';
import { useChatStore } from './chat-store.ts';
import { MAIN_CHAT_BUCKET } from './message.ts';

const DRAFT_KEY = 'kivostrell-draft';

/** Call it when the input has changed. An app's is not stored here. */
export function saveDraft(): void {
  if (!useUIStore.getState().selectedAppId) storeDraft();
}

/** Call it while the input is the main chat's. */
export const storeDraft = (): void =>
  writePreference(DRAFT_KEY, useChatStore.getState().inputText || null);

export const restoreDraft = (): void =>
  withMainChatInput(() => {
    const { inputText, setInputText } = useChatStore.getState();
    if (!inputText) setInputText(readPreference(DRAFT_KEY) ?? '');
  });

/** For work that began in the main chat: the user may have opened an app meanwhile. */
export function withMainChatInput(work: () => void): void {
  const { selectedAppId } = useUIStore.getState();
  const { switchAppInput } = useChatStore.getState();
  if (selectedAppId) switchAppInput(selectedAppId, MAIN_CHAT_BUCKET);
  work();
  if (!selectedAppId) return;
  storeDraft();
  switchAppInput(MAIN_CHAT_BUCKET, selectedAppId);
}
