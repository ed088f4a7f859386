// The composer's draft, unread flags, and the agent's feedback awaiting the user's approval.
import type { StateCreator } from 'zustand';
import { parseRecord, textOf } from '../../../contracts/records.ts';
import { readPreference, writePreference } from '../ui/preferences.ts';
import type { ChatState } from './chat-store.ts';
import { displayTime, MAIN_CHAT_BUCKET, newMessageId, type SelectedElementTag } from './message.ts';

export type ReportedIssue =
  'page_frozen' | 'button_dead' | 'data_not_saving' | 'content_stale' | 'layout_broken';

/** The agent's feedback after personal data and secrets were taken out. */
export interface SanitizedFeedback {
  user_request: string;
  _redactionRate: number;
  _heavilyRedacted: boolean;
  [field: string]: unknown;
}

export type SubmitFeedback = (
  feedback: SanitizedFeedback,
) => Promise<{ ok: boolean; id?: string; error?: string }>;

export interface ComposerSlice {
  inputText: string;
  sending: boolean;
  /** At most one chip per selector. */
  selectedElements: SelectedElementTag[];
  pendingFeedback: Record<string, SanitizedFeedback>;
  feedbackStatus: Record<string, 'sending' | 'failed' | undefined>;
  pendingUserReport: { appId: string; issueType: ReportedIssue } | null;
  unreadByAgent: Record<string, true>;

  setInputText(text: string): void;
  setSending(sending: boolean): void;
  addSelectedElement(element: SelectedElementTag): void;
  removeSelectedElement(id: string): void;
  clearSelectedElements(): void;
  switchAppInput(from: string | null, to: string): void;
  /** Of a chat that is deleted. */
  dropSavedInput(of: string): void;
  markUnread(bucketId: string): void;
  clearUnread(bucketId: string): void;
  setPendingFeedback(report: ComposerSlice['pendingUserReport']): void;
  showFeedbackPreview(bucketId: string, feedbackId: string, feedback: SanitizedFeedback): void;
  submitPendingFeedback(feedbackId: string, submit: SubmitFeedback): Promise<void>;
  cancelPendingFeedback(feedbackId: string): void;
}

/**
 * The drafts of the chats that are not shown. Their texts outlast a restart; `main-chat-input.ts` stores
 * that of the main chat's current conversation.
 */
const savedInputs = new Map<string, { text: string; elements: SelectedElementTag[] }>();
const LEFT_DRAFTS_KEY = 'kivostrell-left-drafts';
for (const [id, text] of Object.entries(parseRecord(readPreference(LEFT_DRAFTS_KEY) ?? '') ?? {})) {
  savedInputs.set(id, { text: textOf(text), elements: [] });
}

function saveLeftDrafts(): void {
  const texts = [...savedInputs].flatMap(([id, { text }]) =>
    text && id !== MAIN_CHAT_BUCKET ? [[id, text]] : [],
  );
  const record = texts.length > 0 ? JSON.stringify(Object.fromEntries(texts)) : null;
  writePreference(LEFT_DRAFTS_KEY, record);
}

const previewMarker = (feedbackId: string) => `<!--KIVO_BUG_REPORT:${feedbackId}-->`;

export const createComposerSlice: StateCreator<ChatState, [], [], ComposerSlice> = (set, get) => {
  const setFeedbackStatus = (feedbackId: string, status?: 'sending' | 'failed') =>
    set(({ feedbackStatus }) => ({ feedbackStatus: { ...feedbackStatus, [feedbackId]: status } }));
  const forgetFeedback = (feedbackId: string) =>
    set(({ pendingFeedback }) => {
      const { [feedbackId]: _sent, ...rest } = pendingFeedback;
      return { pendingFeedback: rest };
    });

  return {
    inputText: '',
    sending: false,
    selectedElements: [],
    pendingFeedback: {},
    feedbackStatus: {},
    pendingUserReport: null,
    unreadByAgent: {},

    setInputText: (inputText) => set({ inputText }),
    setSending: (sending) => set({ sending }),

    addSelectedElement: (element) =>
      set((state) =>
        state.selectedElements.some(({ selector }) => selector === element.selector)
          ? state
          : { selectedElements: [...state.selectedElements, element] },
      ),
    removeSelectedElement: (id) =>
      set(({ selectedElements }) => ({
        selectedElements: selectedElements.filter((element) => element.id !== id),
      })),
    clearSelectedElements: () => set({ selectedElements: [] }),

    switchAppInput(from, to) {
      const { inputText, selectedElements } = get();
      if (from) savedInputs.set(from, { text: inputText, elements: selectedElements });
      const saved = savedInputs.get(to);
      savedInputs.delete(to);
      saveLeftDrafts();
      set({ inputText: saved?.text ?? '', selectedElements: saved?.elements ?? [] });
    },
    dropSavedInput(of) {
      if (savedInputs.delete(of)) saveLeftDrafts();
    },

    markUnread: (bucketId) =>
      set((state) =>
        state.unreadByAgent[bucketId]
          ? state
          : { unreadByAgent: { ...state.unreadByAgent, [bucketId]: true } },
      ),
    clearUnread: (bucketId) =>
      set((state) => {
        if (!state.unreadByAgent[bucketId]) return state;
        const { [bucketId]: _read, ...unreadByAgent } = state.unreadByAgent;
        return { unreadByAgent };
      }),

    setPendingFeedback: (pendingUserReport) => set({ pendingUserReport }),

    showFeedbackPreview(bucketId, feedbackId, feedback) {
      const preview = {
        id: newMessageId(),
        role: 'assistant' as const,
        content: previewMarker(feedbackId),
        timestamp: displayTime(),
      };
      set(({ messagesByAgent, pendingFeedback }) => ({
        pendingFeedback: { ...pendingFeedback, [feedbackId]: feedback },
        messagesByAgent: {
          ...messagesByAgent,
          [bucketId]: [...(messagesByAgent[bucketId] ?? []), preview],
        },
      }));
    },

    async submitPendingFeedback(feedbackId, submit) {
      const feedback = get().pendingFeedback[feedbackId];
      if (!feedback || get().feedbackStatus[feedbackId] === 'sending') return;
      setFeedbackStatus(feedbackId, 'sending');
      const answer = await submit(feedback);
      setFeedbackStatus(feedbackId, answer.ok ? undefined : 'failed');
      if (!answer.ok) {
        console.warn(`[feedback] Submit failed for ${feedbackId}:`, answer.error);
        return;
      }
      forgetFeedback(feedbackId);
      set(({ messagesByAgent }) => ({
        messagesByAgent: mapBuckets(messagesByAgent, (messages) =>
          messages.map((message) =>
            message.content === previewMarker(feedbackId)
              ? { ...message, content: '<!--KIVO_FEEDBACK_SENT-->' }
              : message,
          ),
        ),
      }));
    },

    cancelPendingFeedback(feedbackId) {
      forgetFeedback(feedbackId);
      set(({ messagesByAgent }) => ({
        messagesByAgent: mapBuckets(messagesByAgent, (messages) =>
          messages.filter(({ content }) => content !== previewMarker(feedbackId)),
        ),
      }));
    },
  };
};

function mapBuckets<T>(buckets: Record<string, T>, change: (value: T) => T): Record<string, T> {
  return Object.fromEntries(Object.entries(buckets).map(([id, value]) => [id, change(value)]));
}
