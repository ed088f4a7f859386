// Files staged for the next message. They live in a store, so they survive leaving the chat page.
import { useCallback } from 'react';
import { create } from 'zustand';
import { MAIN_CHAT_BUCKET } from '../../../store/chat/message.ts';
import { draftIdOf, useSessionStore } from '../../../store/sessions/session-store.ts';

export interface StagedFile {
  id: string;
  file: File;
  /** A blob URL, revoked when the file is removed. */
  previewUrl?: string;
}

const useFiles = create<Record<string, StagedFile[]>>()(() => ({}));
const noFiles: StagedFile[] = [];

/** Staged files stay with their conversation when the user switches to another. */
useSessionStore.subscribe((now, before) => {
  const [entered, left] = [draftIdOf(now), draftIdOf(before)];
  // A new conversation gets its id only once it is open.
  const isOpened = before.opening !== null && now.activeSessionId !== before.activeSessionId;
  if (entered === left || isOpened) return;
  const keyOf = (sessionId: string | null) => `session ${sessionId}`;
  useFiles.setState((state) => {
    const present = state[MAIN_CHAT_BUCKET] ?? noFiles;
    const waiting = state[keyOf(entered)] ?? noFiles;
    return {
      [keyOf(left)]: left ? present : noFiles,
      [keyOf(entered)]: noFiles,
      // The very first conversation is created on send, so it inherits the files staged before.
      [MAIN_CHAT_BUCKET]: left ? waiting : [...waiting, ...present],
    };
  });
});

export function useStagedFiles(agentId: string) {
  const files = useFiles((state) => state[agentId] ?? noFiles);
  const add = useCallback(
    (file: File) => {
      const isImage = file.type.startsWith('image/');
      const staged = {
        id: crypto.randomUUID(),
        file,
        ...(isImage && { previewUrl: URL.createObjectURL(file) }),
      };
      useFiles.setState((state) => ({ [agentId]: [...(state[agentId] ?? noFiles), staged] }));
    },
    [agentId],
  );
  const remove = (removed: readonly StagedFile[]) => {
    for (const { previewUrl } of removed) if (previewUrl) URL.revokeObjectURL(previewUrl);
    useFiles.setState((state) => ({
      [agentId]: state[agentId]?.filter((staged) => !removed.includes(staged)) ?? noFiles,
    }));
  };
  return { files, add, remove };
}
