// The engine's chat sessions of one app. The engine alone decides which session is active.
import type { SessionEntry } from '@kivostrell/kivoagent/interface';
import { create } from 'zustand';
import { MAIN_CHAT_APP_ID } from '../../../contracts/engine/vocabulary.ts';
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { useKivoAgentBridge } from '../bridge-store.ts';
import { useChatStore } from '../chat/chat-store.ts';
import { withMainChatInput } from '../chat/main-chat-input.ts';
import { type ChatMessage, editChatAgentId, MAIN_CHAT_BUCKET } from '../chat/message.ts';
import { toStoredTexts } from '../chat/persistence.ts';
import { t } from '../translate.ts';
import { readPreference, writePreference } from '../ui/preferences.ts';
import {
  lastAnswer,
  mapLLMMessagesToChatMessages,
  type RawLLMMessage,
  withEarlierMessages,
} from './history.ts';

interface SessionState {
  /** Not archived, the most recently updated first. */
  sessions: SessionEntry[];
  /** Opening an archived session unarchives it. */
  archivedSessions: SessionEntry[];
  activeSessionId: string | null;
  loading: boolean;
  currentAppId: string | null;
  /** The composer holds the next session's draft already. Nothing may be sent before it is open. */
  opening: { draftId: string; isOver: Promise<void> } | null;

  fetchSessions(appId: string): Promise<void>;
  /** The active session, created when the engine has none; the chat stays as it is. */
  ensureActiveSession(appId: string, title?: string): Promise<string | null>;
  createSession(appId: string, title?: string): Promise<string | null>;
  switchSession(appId: string, sessionId: string): Promise<void>;
  renameSession(appId: string, sessionId: string, title: string): Promise<void>;
  archiveSession(appId: string, sessionId: string): Promise<void>;
  deleteSession(appId: string, sessionId: string): Promise<void>;
}

/** Whose draft the main chat's composer holds. */
export const draftIdOf = ({ opening, activeSessionId }: SessionState): string | null =>
  opening?.draftId ?? activeSessionId;

const chat = () => useChatStore.getState();

interface LeftChat {
  messages: ChatMessage[];
  leftAt: number;
}
/**
 * A transcript has no files, cards or tool activities, nor what was stopped before the agent got it.
 * So the chats that were left are stored, and the latest ones also kept here with their files.
 */
const leftChats = new Map<string, LeftChat>();
const MAX_LEFT_CHATS = 20;
const leftChatKey = (sessionId: string) => `kivostrell-left-chat:${sessionId}`;
/** Whose messages the main chat holds. After a restart, the engine may have lost its active session. */
const SHOWN_KEY = 'kivostrell-shown-session';
/** A run that is stopped by leaving its chat updates the session up to this much later. */
const LEAVE_GRACE_MS = 5_000;
/** Of a session that has no id yet. */
const NEXT_DRAFT = 'next';

export const useSessionStore = create<SessionState>()((set, get) => {
  const cacheChat = () => {
    const { activeSessionId } = get();
    const messages = chat().getMessages(MAIN_CHAT_BUCKET);
    if (!activeSessionId || messages.length === 0) return;
    keepLeftChat(activeSessionId, messages);
  };
  /** Each session keeps its own draft. */
  const switchDraft = (from: string, to: string) =>
    withMainChatInput(() => chat().switchAppInput(from, to));
  /** `open` tells the id of the main chat's next session, or null if it can't be opened. */
  const openNext = async (
    draftId: string,
    open: () => Promise<string | null>,
    show: (sessionId: string) => unknown,
  ) => {
    const { opening: earlier } = get();
    const from = draftIdOf(get());
    // What the user types meanwhile is for the next session.
    if (from) switchDraft(from, draftId);
    const { promise: isOver, resolve } = Promise.withResolvers<void>();
    const opening = { draftId, isOver };
    set({ opening });
    // Until then, the chat may hold the messages of neither session.
    await earlier?.isOver;
    let sessionId: string | null = null;
    try {
      sessionId = await open();
      if (sessionId) {
        cacheChat();
        await show(sessionId);
      }
      return sessionId;
    } finally {
      const isLast = get().opening === opening;
      const { activeSessionId } = get();
      set({ activeSessionId: sessionId ?? activeSessionId, ...(isLast && { opening: null }) });
      if (isLast && !sessionId && activeSessionId) switchDraft(draftId, activeSessionId);
      resolve();
    }
  };
  /** False when the session isn't cached, or has changed since it was left. */
  const restoreCachedChat = (sessionId: string): boolean => {
    const left = leftChats.get(sessionId) ?? readLeftChat(sessionId);
    const session = [...get().sessions, ...get().archivedSessions].find(
      (one) => one.sessionId === sessionId,
    );
    if (!left || !session || Date.parse(session.updated) > left.leftAt + LEAVE_GRACE_MS)
      return false;
    chat().setMessages(MAIN_CHAT_BUCKET, closeLastTurn(left.messages));
    return true;
  };

  const remove = async (
    method: 'kivoagentSessionArchive' | 'kivoagentSessionDelete',
    appId: string,
    sessionId: string,
  ) => {
    await get().opening?.isOver;
    const answer = await desktopAPI()?.[method]?.(appId, sessionId);
    if (!answer?.ok) return;
    const isActive = get().activeSessionId === sessionId;
    if (isActive) {
      cacheChat();
      set({ activeSessionId: null });
      chat().clearMessages(MAIN_CHAT_BUCKET);
    }
    await get().fetchSessions(appId);
    if (isActive) switchDraft(sessionId, get().activeSessionId ?? '');
    if (method === 'kivoagentSessionDelete') {
      chat().dropSavedInput(sessionId);
      leftChats.delete(sessionId);
      writePreference(leftChatKey(sessionId), null);
    }
  };

  return {
    sessions: [],
    archivedSessions: [],
    activeSessionId: null,
    loading: false,
    currentAppId: null,
    opening: null,

    async fetchSessions(appId) {
      const previousAppId = get().currentAppId;
      set({ loading: true, currentAppId: appId });
      let listed: Awaited<ReturnType<typeof listSessions>>;
      try {
        listed = await listSessions(appId);
      } catch {
        set({ loading: false });
        return;
      }
      const { opening } = get();
      // The list may name the next session already, whose messages are not shown yet.
      if (opening) return opening.isOver.then(() => get().fetchSessions(appId));
      const { activeSessionId } = listed;
      const shownId = get().activeSessionId ?? readPreference(SHOWN_KEY) ?? activeSessionId;
      set({ ...listed, loading: false });
      const isAnothers = shownId !== activeSessionId;
      const isEmpty = chat().getMessages(MAIN_CHAT_BUCKET).length === 0;
      const isOutdated = appId !== previousAppId || isEmpty || isAnothers;
      // While a run is in flight, the engine's transcript lags behind the chat.
      if (activeSessionId && isOutdated && !isMainChatAnswering()) {
        if ((isEmpty || isAnothers) && restoreCachedChat(activeSessionId)) return;
        await loadHistoryIntoChat(appId, activeSessionId, () => {
          const now = get();
          return now.currentAppId === appId && now.activeSessionId === activeSessionId;
        });
      }
    },

    async ensureActiveSession(appId, title) {
      const { sessions, activeSessionId, currentAppId } = get();
      if (currentAppId === appId && activeSessionId) return activeSessionId;
      set({ loading: true, currentAppId: appId });
      try {
        const listed = await listSessions(appId);
        if (listed.activeSessionId) {
          set({ ...listed, loading: false });
          return listed.activeSessionId;
        }
        const answer = await desktopAPI()?.kivoagentSessionCreate?.(appId, title);
        const sessionId = answer?.ok ? answer.sessionId : undefined;
        if (!sessionId) {
          set({ ...listed, loading: false });
          return null;
        }
        const now = new Date().toISOString();
        const created = {
          sessionId,
          title: title ?? '',
          created: now,
          updated: now,
          messageCount: 0,
          archived: false,
        };
        const others = listed.sessions.filter((session) => session.sessionId !== sessionId);
        set({
          sessions: normalizeSessions([created, ...others]),
          activeSessionId: sessionId,
          loading: false,
        });
        return sessionId;
      } catch {
        set({ sessions, activeSessionId, currentAppId, loading: false });
        return null;
      }
    },

    async createSession(appId, title) {
      const create = async () => {
        const answer = await desktopAPI()?.kivoagentSessionCreate?.(appId, title);
        return (answer?.ok && answer.sessionId) || null;
      };
      // An app's pane has a chat of its own, and the session list belongs to the main chat.
      const isMain = appId === MAIN_CHAT_APP_ID;
      const bucket = isMain ? MAIN_CHAT_BUCKET : editChatAgentId(appId);
      const empty = () => chat().clearMessages(bucket);
      const sessionId = await (isMain ? openNext(NEXT_DRAFT, create, empty) : create());
      if (!sessionId) return null;
      if (!isMain) empty();
      desktopAPI()
        ?.trackEvent?.('session_start', { appId, sessionId })
        .catch(() => {});
      if (isMain) await get().fetchSessions(appId);
      return sessionId;
    },

    async switchSession(appId, sessionId) {
      const open = async () => {
        const answer = await desktopAPI()?.kivoagentSessionSwitch?.(appId, sessionId);
        return answer?.ok ? sessionId : null;
      };
      await openNext(sessionId, open, async () => {
        const listed = await listSessions(appId).catch(() => undefined);
        if (listed) {
          const { sessions, archivedSessions } = listed;
          set({ sessions, archivedSessions, currentAppId: appId });
        }
        if (!restoreCachedChat(sessionId)) await loadHistoryIntoChat(appId, sessionId);
      });
    },

    async renameSession(appId, sessionId, title) {
      const answer = await desktopAPI()?.kivoagentSessionRename?.(appId, sessionId, title);
      if (!answer?.ok) return get().fetchSessions(appId);
      const renamed = (session: SessionEntry) =>
        session.sessionId === sessionId ? { ...session, title } : session;
      set(({ sessions, archivedSessions }) => ({
        sessions: sessions.map(renamed),
        archivedSessions: archivedSessions.map(renamed),
      }));
    },

    archiveSession: (appId, sessionId) => remove('kivoagentSessionArchive', appId, sessionId),
    deleteSession: (appId, sessionId) => remove('kivoagentSessionDelete', appId, sessionId),
  };
});

useSessionStore.subscribe(({ activeSessionId }, before) => {
  if (activeSessionId !== before.activeSessionId) writePreference(SHOWN_KEY, activeSessionId);
});

function keepLeftChat(sessionId: string, messages: ChatMessage[]): void {
  const leftAt = Date.now();
  leftChats.delete(sessionId);
  leftChats.set(sessionId, { messages, leftAt });
  const [oldest = ''] = leftChats.keys();
  if (leftChats.size > MAX_LEFT_CHATS) leftChats.delete(oldest);
  const texts = toStoredTexts(messages).join();
  writePreference(leftChatKey(sessionId), `{"leftAt":${leftAt},"messages":[${texts}]}`);
}

function readLeftChat(sessionId: string): LeftChat | undefined {
  fullyLoadedSessions.delete(sessionId);
  return parseJson(readPreference(leftChatKey(sessionId)) ?? '') as LeftChat | undefined;
}

/** Applies an update that arrives after the message's chat was left, such as a finished upload. */
export function changeLeftChats(change: (message: ChatMessage) => ChatMessage): void {
  for (const [sessionId, left] of [...leftChats]) {
    const messages = left.messages.map(change);
    if (messages.every((message, index) => message === left.messages[index])) continue;
    // The update may reach the engine's session too, which must not make this copy outdated.
    keepLeftChat(sessionId, messages);
  }
}

const fullyLoadedSessions = new Set<string>();

/** After a restart a chat holds its newest messages only; the engine's transcript has the others. */
export async function loadEarlierMessages(): Promise<void> {
  const { currentAppId, activeSessionId } = useSessionStore.getState();
  if (!currentAppId || !activeSessionId || fullyLoadedSessions.has(activeSessionId)) return;
  fullyLoadedSessions.add(activeSessionId);
  const answer = await desktopAPI()
    ?.kivoagentSessionHistory?.(currentAppId, activeSessionId)
    .catch(() => undefined);
  if (!answer?.ok) fullyLoadedSessions.delete(activeSessionId);
  if (!answer?.ok || useSessionStore.getState().activeSessionId !== activeSessionId) return;
  const transcript = mapLLMMessagesToChatMessages(answer.messages, activeSessionId);
  const messages = withEarlierMessages(chat().getMessages(MAIN_CHAT_BUCKET), transcript);
  if (messages) chat().setMessages(MAIN_CHAT_BUCKET, messages);
}

/** Reads the answer to the chat's last user message from the engine's transcript. */
export async function readLastAnswer(appId: string, agentId: string): Promise<string> {
  const { activeSessionId } = await listSessions(appId);
  if (!activeSessionId) return '';
  const answer = await desktopAPI()?.kivoagentSessionHistory?.(appId, activeSessionId);
  const question = chat()
    .getMessages(agentId)
    .findLast(({ role }) => role === 'user');
  if (!answer?.ok || !question) return '';
  return lastAnswer(mapLLMMessagesToChatMessages(answer.messages, ''), question.content);
}

async function listSessions(appId: string) {
  const answer = await desktopAPI()?.kivoagentSessionList?.(appId);
  return {
    sessions: normalizeSessions(answer?.sessions),
    archivedSessions: newestFirst((answer?.sessions ?? []).filter(({ archived }) => archived)),
    activeSessionId: answer?.activeSessionId ?? null,
  };
}

function normalizeSessions(sessions: SessionEntry[] = []): SessionEntry[] {
  return newestFirst(sessions.filter(({ archived }) => !archived));
}

const newestFirst = (sessions: SessionEntry[]) =>
  sessions.toSorted((a, b) => Date.parse(b.updated) - Date.parse(a.updated));

async function loadHistoryIntoChat(
  appId: string,
  sessionId: string,
  isStillActive = () => true,
): Promise<void> {
  const shown = chat().getMessages(MAIN_CHAT_BUCKET);
  const replaced = new Set(shown.map(({ id }) => id));
  const answer = await Promise.try(() =>
    desktopAPI()?.kivoagentSessionHistory?.(appId, sessionId),
  ).catch((error) => ({ ok: false as const, messages: [], error: messageOf(error) }));
  if (!isStillActive()) return;
  const messages: RawLLMMessage[] = answer?.messages ?? [];
  // Keep the messages that were added while the history loaded.
  const added = chat()
    .getMessages(MAIN_CHAT_BUCKET)
    .filter(({ id }) => !replaced.has(id));
  const history = closeLastTurn(mapLLMMessagesToChatMessages(messages, sessionId));
  chat().setMessages(MAIN_CHAT_BUCKET, [...history, ...added]);
  if (!answer || answer.ok) return;
  const content = t('sessions.unreadable', { reason: answer.error });
  chat().addMessage(MAIN_CHAT_BUCKET, { role: 'assistant', content });
}

/** The last request has no answer if it failed, was cut off, or still waited as its chat was left. */
function closeLastTurn(messages: ChatMessage[]): ChatMessage[] {
  const last = messages.at(-1);
  if (last?.role !== 'user' || last.awaitsModel || isMainChatAnswering()) return messages;
  const content = t('messages.interrupted');
  return [...messages, { id: `${last.id}-end`, role: 'assistant', content, timestamp: '' }];
}

export function isMainChatAnswering(): boolean {
  const { sending, activeAgentId } = useKivoAgentBridge.getState();
  return sending && activeAgentId === MAIN_CHAT_BUCKET;
}
