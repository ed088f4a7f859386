// Files that wait for the message that they belong to, also while another page stands in the place of
// the chat.
import { useCallback } from 'react';
import { create } from 'zustand';
import { MAIN_CHAT_BUCKET } from '../../../store/chat/message.ts';
import { useSessionStore } from '../../../store/sessions/session-store.ts';

export interface StagedFile {
  id: string;
  file: File;
  /** An address in memory; whoever drops the file releases it. */
  previewUrl?: string;
}

const useFiles = create<Record<string, StagedFile[]>>()(() => ({}));
const noFiles: StagedFile[] = [];

/** They stay with their conversation when people go to another one. */
useSessionStore.subscribe(({ activeSessionId: entered }, { activeSessionId: left }) => {
  if (entered === left) return;
  const keyOf = (sessionId: string | null) => `session ${sessionId}`;
  useFiles.setState((state) => {
    const present = state[MAIN_CHAT_BUCKET] ?? noFiles;
    const waiting = state[keyOf(entered)] ?? noFiles;
    return {
      [keyOf(left)]: left ? present : noFiles,
      [keyOf(entered)]: noFiles,
      // The first message of all makes its conversation only when it is sent.
      [MAIN_CHAT_BUCKET]: left ? waiting : [...waiting, ...present],
    };
  });
});

export function useStagedFiles(agentId: string) {
  const files = useFiles((state) => state[agentId] ?? noFiles);
  const add = useCallback(
    (file: File) => {
      const isPicture = file.type.startsWith('image/');
      const staged = {
        id: crypto.randomUUID(),
        file,
        ...(isPicture && { previewUrl: URL.createObjectURL(file) }),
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
