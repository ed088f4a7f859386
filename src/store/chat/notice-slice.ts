// Messages that the shell adds itself: notices, summary cards and cards of other agents.
import type { StateCreator } from 'zustand';
import { t } from '../translate.ts';
import type { ChatState } from './chat-store.ts';
import {
  type A2ASource,
  type ChatMessage,
  displayTime,
  newMessageId,
  readUpdateDiff,
  type UpdateDiffData,
  updateDiffContent,
} from './message.ts';
import { persistA2AMirror } from './persistence.ts';

export interface NoticeSlice {
  /** Returns the new message's id. */
  addFileMessage(bucketId: string, file: File & { path?: string }): string;
  showAppUpdateDiff(bucketId: string, data: UpdateDiffData): void;
  addA2ACompletionMessage(
    bucketId: string,
    card: Pick<ChatMessage, 'role' | 'content'> & {
      timestamp?: string;
      a2aSource?: Partial<A2ASource> & Pick<A2ASource, 'messageId'>;
    },
  ): void;
}

const noticeMemoryMs = 10_000;
const notifiedInstalls = new Set<string>();

export const createNoticeSlice: StateCreator<ChatState, [], [], NoticeSlice> = (set, get) => {
  const change = (bucketId: string, next: (messages: ChatMessage[]) => ChatMessage[]) => {
    set(({ messagesByAgent }) => ({
      messagesByAgent: { ...messagesByAgent, [bucketId]: next(messagesByAgent[bucketId] ?? []) },
    }));
    get().save();
  };
  /** False when the same notice was shown a moment ago. */
  const remember = (key: string) => {
    if (notifiedInstalls.has(key)) return false;
    notifiedInstalls.add(key);
    setTimeout(() => notifiedInstalls.delete(key), noticeMemoryMs);
    return true;
  };

  return {
    addFileMessage(bucketId, file) {
      const { name, size, path } = file;
      const message = newMessage({
        role: 'user',
        content: t('chat.fileAttached', { name }),
        attachment: {
          name,
          size,
          type: file.type || 'application/octet-stream',
          ...(path && { path }),
        },
      });
      change(bucketId, (messages) => [...messages, message]);
      return message.id;
    },

    showAppUpdateDiff(bucketId, data) {
      const key = `diff::${bucketId}::${data.appId}`;
      const isRepeated = !remember(key);
      console.log(
        `[chat-store] update card key=${key} repeated=${isRepeated} bucket=${bucketId} app=${data.appId} op=${data.op}`,
      );
      const card = newMessage({ role: 'assistant', content: updateDiffContent(data) });
      change(bucketId, (messages) => [
        ...messages.filter(({ content }) => readUpdateDiff(content)?.appId !== data.appId),
        card,
      ]);
    },

    addA2ACompletionMessage(bucketId, { role, content, a2aSource, timestamp = displayTime() }) {
      if (!a2aSource) return;
      change(bucketId, (messages) => {
        const known = messages.find((m) => m.a2aSource?.messageId === a2aSource.messageId);
        const merged = { ...known?.a2aSource, ...a2aSource } as A2ASource;
        const card = { role, content, a2aSource: merged, timestamp };
        return known
          ? messages.map((message) => (message === known ? { ...message, ...card } : message))
          : [...messages, newMessage(card)];
      });
      persistA2AMirror(bucketId, get().messagesByAgent[bucketId] ?? []);
    },
  };
};

function newMessage(fields: Pick<ChatMessage, 'role' | 'content'> & Partial<ChatMessage>) {
  return { id: newMessageId(), timestamp: displayTime(), ...fields };
}
