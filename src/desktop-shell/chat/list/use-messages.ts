import { useCallback, useSyncExternalStore } from 'react';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import type { ChatMessage } from '../../../store/chat/message.ts';

const noMessages: ChatMessage[] = [];

/** A chat's messages, re-rendered at most once per frame however fast an answer streams in. */
export function useMessages(agentId: string): ChatMessage[] {
  const subscribe = useCallback(
    (rerender: () => void) => {
      let frame = 0;
      const unsubscribe = useChatStore.subscribe((now, before) => {
        if (frame || now.messagesByAgent[agentId] === before.messagesByAgent[agentId]) return;
        frame = requestAnimationFrame(() => {
          frame = 0;
          rerender();
        });
      });
      return () => {
        cancelAnimationFrame(frame);
        unsubscribe();
      };
    },
    [agentId],
  );
  return useSyncExternalStore(
    subscribe,
    () => useChatStore.getState().messagesByAgent[agentId] ?? noMessages,
  );
}
