import type { ChatActivity, ChatActivityStatus } from '@kivostrell/ui/narrative';
import { create } from 'zustand';
import { type ComposerSlice, createComposerSlice } from './composer-slice.ts';
import { asProse } from './hidden-markers.ts';
import {
  type BucketMap,
  type ChatFileAttachment,
  type ChatMessage,
  displayTime,
  type ImageOmittedBadge,
  MAIN_CHAT_BUCKET,
  newMessageId,
  shouldDropStoredMessage,
} from './message.ts';
import { createNoticeSlice, type NoticeSlice } from './notice-slice.ts';
import {
  loadPersistedMessages,
  persistMessages,
  shouldPersistMessagesInThisFrame,
} from './persistence.ts';
import {
  appendStreamedText,
  type ChatTurn,
  findTextTarget,
  isCard,
  replaceMessage,
} from './stream-text.ts';

export const RENDER_WINDOW_DEFAULT = 80;
export const RENDER_WINDOW_EXPAND_STEP = 50;

type NewMessage = Pick<ChatMessage, 'role' | 'content'> &
  Partial<
    Pick<
      ChatMessage,
      'id' | 'source' | 'sourceConfidence' | 'sessionId' | 'a2aSource' | 'isUndelivered' | 'isTask'
    >
  >;

interface MessageSlice {
  messagesByAgent: BucketMap;
  hydrated: boolean;
  renderWindowByAgent: Record<string, number>;
  turnByAgent: Record<string, ChatTurn | undefined>;

  getMessages(bucketId: string): ChatMessage[];
  getDisplayedMessages(bucketId: string): ChatMessage[];
  expandRenderWindow(bucketId: string, step?: number): void;
  addMessage(bucketId: string, message: NewMessage): void;
  appendDelta(bucketId: string, text: string): void;
  markNewTurn(bucketId: string): void;
  getTurn(bucketId: string): ChatTurn;
  /** Continues a turn that began before the page was reloaded. */
  resumeTurn(bucketId: string, turn: ChatTurn): void;
  /** The final text of a turn; it never overwrites a user's message or a card. */
  updateLastMessage(
    bucketId: string,
    text: string | null | undefined,
    harmlessAddresses?: string[],
  ): void;
  addFileToLastMessage(bucketId: string, file: ChatFileAttachment): void;
  addBadgeToLastMessage(bucketId: string, badge: ImageOmittedBadge): void;
  upsertActivity(
    bucketId: string,
    activityId: string,
    patch: Partial<ChatActivity> & Pick<ChatActivity, 'type'>,
  ): void;
  finishActivity(
    bucketId: string,
    activityId: string,
    status: ChatActivityStatus,
    summary?: string,
    elapsedMs?: number,
  ): void;
  finishAllRunningActivities(bucketId: string, status?: ChatActivityStatus): void;
  setMessages(bucketId: string, messages: ChatMessage[]): void;
  clearMessages(bucketId: string): void;
  /** Loads the stored chats. From then on, every save also calls `saveRunState`. */
  hydrateFromStorage(saveRunState?: () => void): void;
  /** Stores all chats as they are now. */
  save(): void;
}

export type ChatState = MessageSlice & NoticeSlice & ComposerSlice;

// One instance for every missing bucket: a view subscribed to it must see no change.
const noMessages: ChatMessage[] = [];
const noTurn: ChatTurn = { isNew: false, pendingSuffix: '' };

export const useChatStore = create<ChatState>()((set, get, store) => {
  let saveRunState: (() => void) | undefined;
  const messagesOf = (bucketId: string) => get().messagesByAgent[bucketId] ?? noMessages;
  const put = (bucketId: string, messages: ChatMessage[]) =>
    set(({ messagesByAgent }) => ({
      messagesByAgent: { ...messagesByAgent, [bucketId]: messages },
    }));
  const turnOf = (bucketId: string) => get().turnByAgent[bucketId] ?? noTurn;
  const putTurn = (bucketId: string, turn: ChatTurn) =>
    set(({ turnByAgent }) => ({ turnByAgent: { ...turnByAgent, [bucketId]: turn } }));
  const save = () => get().save();
  const newAssistantMessage = (fields: Partial<ChatMessage>): ChatMessage => ({
    id: newMessageId(),
    role: 'assistant',
    content: '',
    timestamp: displayTime(),
    ...fields,
  });

  return {
    ...createNoticeSlice(set, get, store),
    ...createComposerSlice(set, get, store),
    messagesByAgent: { [MAIN_CHAT_BUCKET]: [] },
    hydrated: false,
    renderWindowByAgent: {},
    turnByAgent: {},

    getMessages: messagesOf,

    getDisplayedMessages(bucketId) {
      const messages = messagesOf(bucketId);
      const size = get().renderWindowByAgent[bucketId] ?? RENDER_WINDOW_DEFAULT;
      return messages.length <= size ? messages : messages.slice(-size);
    },

    expandRenderWindow(bucketId, step = RENDER_WINDOW_EXPAND_STEP) {
      const total = messagesOf(bucketId).length;
      const size = get().renderWindowByAgent[bucketId] ?? RENDER_WINDOW_DEFAULT;
      if (size >= total) return;
      set(({ renderWindowByAgent }) => ({
        renderWindowByAgent: { ...renderWindowByAgent, [bucketId]: Math.min(total, size + step) },
      }));
    },

    addMessage(bucketId, message) {
      if (shouldDropStoredMessage(message)) return;
      put(bucketId, [
        ...messagesOf(bucketId),
        { id: newMessageId(), ...message, timestamp: displayTime() },
      ]);
      save();
    },

    appendDelta(bucketId, text) {
      const before = { messages: messagesOf(bucketId), turn: turnOf(bucketId) };
      const after = appendStreamedText(before, text);
      if (after === before) return;
      set(({ messagesByAgent, turnByAgent }) => ({
        messagesByAgent: { ...messagesByAgent, [bucketId]: after.messages },
        turnByAgent: { ...turnByAgent, [bucketId]: after.turn },
      }));
    },

    markNewTurn: (bucketId) => putTurn(bucketId, { isNew: true, pendingSuffix: '' }),
    getTurn: turnOf,
    resumeTurn: putTurn,

    updateLastMessage(bucketId, text, harmlessAddresses) {
      const messages = messagesOf(bucketId);
      const target = findTextTarget(messages, turnOf(bucketId).messageId);
      if (target?.role === 'assistant' && !isCard(target)) {
        const content = asProse(text || '');
        const change = { content, ...(harmlessAddresses && { harmlessAddresses }) };
        put(bucketId, replaceMessage(messages, target, change));
      }
      save();
    },

    addFileToLastMessage(bucketId, file) {
      const messages = messagesOf(bucketId);
      const last = messages.at(-1);
      put(
        bucketId,
        last?.role === 'assistant'
          ? replaceMessage(messages, last, { files: [...(last.files ?? []), file] })
          : [...messages, newAssistantMessage({ files: [file] })],
      );
    },

    addBadgeToLastMessage(bucketId, badge) {
      const messages = messagesOf(bucketId);
      const target = messages.findLast(({ role }) => role === 'user') ?? messages.at(-1);
      if (target) {
        const badges = { ...target.badges, image_omitted: badge };
        put(bucketId, replaceMessage(messages, target, { badges }));
      }
      save();
    },

    upsertActivity(bucketId, activityId, patch) {
      const messages = messagesOf(bucketId);
      const turn = turnOf(bucketId);
      const ofTurn = messages.findLast(({ id }) => id === turn.messageId);
      const last = turn.isNew ? undefined : messages.at(-1);
      const target = ofTurn ?? (last?.role === 'assistant' && !isCard(last) ? last : undefined);
      const rows = target?.activities ?? [];
      const activities = rows.some(({ id }) => id === activityId)
        ? rows.map((row) => (row.id === activityId ? { ...row, ...patch } : row))
        : [...rows, newActivity(activityId, rows.length, patch)];
      if (target) {
        put(bucketId, replaceMessage(messages, target, { activities }));
        return;
      }
      const added = newAssistantMessage({ activities });
      put(bucketId, [...messages, added]);
      // The turn began with a tool: its text joins the same bubble.
      if (turn.isNew) putTurn(bucketId, { ...turn, isNew: false, messageId: added.id });
    },

    finishActivity(bucketId, activityId, status, summary, elapsedMs) {
      const messages = messagesOf(bucketId);
      const turn = turnOf(bucketId);
      const target =
        messages.findLast(({ id }) => id === turn.messageId) ??
        messages.findLast(({ role }) => role === 'assistant');
      if (!target?.activities) return;
      const finished = { status, endedAt: Date.now(), elapsedMs, ...(summary && { summary }) };
      const activities = target.activities.map((row) =>
        row.id === activityId ? { ...row, ...finished } : row,
      );
      put(bucketId, replaceMessage(messages, target, { activities }));
    },

    finishAllRunningActivities(bucketId, status = 'success') {
      const messages = messagesOf(bucketId);
      const target = messages.findLast(({ activities }) => activities?.some(isRunning));
      if (!target) return;
      const endedAt = Date.now();
      const activities = target.activities?.map((row) =>
        isRunning(row) ? { ...row, status, endedAt } : row,
      );
      put(bucketId, replaceMessage(messages, target, { activities }));
    },

    setMessages(bucketId, messages) {
      put(bucketId, messages);
      save();
    },

    clearMessages(bucketId) {
      put(bucketId, []);
      save();
    },

    hydrateFromStorage(saveWithChats) {
      if (get().hydrated) return;
      saveRunState = saveWithChats;
      const stored = Object.entries(loadPersistedMessages()).filter(([, list]) => list.length > 0);
      const { messagesByAgent } = get();
      // Keep the messages that were added before hydration.
      const merged = stored.map(([bucketId, list]) => [
        bucketId,
        [...list, ...(messagesByAgent[bucketId] ?? [])],
      ]);
      const isEarly = Object.values(messagesByAgent).some((list) => list.length > 0);
      set({
        hydrated: true,
        messagesByAgent: { ...messagesByAgent, ...Object.fromEntries(merged) },
      });
      if (isEarly) save();
      console.log(`[chat-store] hydrated ${stored.length} chats`);
    },

    save() {
      const { hydrated, messagesByAgent } = get();
      // Saving before hydration would overwrite the stored chats with empty ones.
      if (!hydrated || !shouldPersistMessagesInThisFrame()) return;
      persistMessages(messagesByAgent);
      saveRunState?.();
    },
  };
});

export const injectMainChatNotice = (content: string): void =>
  useChatStore.getState().addMessage(MAIN_CHAT_BUCKET, { role: 'assistant', content });

function newActivity(id: string, sequence: number, patch: Partial<ChatActivity>): ChatActivity {
  return { id, sequence, status: 'running', title: '', type: 'tool', ...patch };
}

const isRunning = ({ status }: ChatActivity) => status === 'running';
