import { trimActivitiesForPersistence } from '@kivostrell/ui/narrative';
import { readPreference, writePreference } from '../ui/preferences.ts';
import {
  type BucketMap,
  type ChatMessage,
  readUpdateDiff,
  shouldDropStoredMessage,
  updateDiffContent,
} from './message.ts';
import { countSave } from './save-count.ts';

const STORAGE_KEY = 'kivostrell-chat-messages';
/** Written with the chats and removed when a save fails, which marks the stored chats as stale. */
export const RUN_STATE_KEY = 'kivoagent-work';
export const MAX_PERSISTED_MESSAGES = 200;

const shownOnlyPrefixes = [
  '<!--SETUP_',
  '<!--KIVO_FEEDBACK_',
  '<!--KIVO_BUG_REPORT',
  '<!--DRIFT_SUGGESTION',
];

const IS_TOP_FRAME = isTopFrame();

/** One frame writes whole transcripts: the embedded chat page, or the top frame in its place. */
export function shouldPersistMessagesInThisFrame(): boolean {
  return !IS_TOP_FRAME || Boolean(globalThis.__KIVOSTRELL_MAIN_CHAT_INLINE__);
}

let keptPerChat = MAX_PERSISTED_MESSAGES;
/** No pane shows the apps' own chats, which hold their repairs. So these make room first. */
let keptPerAppChat = MAX_PERSISTED_MESSAGES;
const KEPT_PER_APP_CHAT_WHEN_FULL = 10;
// All chats are one value, and writing a year of them blocks the window for a moment. A changed chat
// is a new list, so the others are not serialized again, nor is anything written without a change.
let serialized = new WeakMap<ChatMessage[], string>();
let storedBuckets: BucketMap | undefined;

/** Saves what must stay in step with the chats, and returns whether that succeeded. */
export type SaveRunState = () => boolean;

/** False when the storage is full; its previous value is then kept. */
export function persistMessages(buckets: BucketMap, saveRunState?: SaveRunState): boolean {
  if (!shouldPersistMessagesInThisFrame()) return true;
  const save = () => writeBuckets(buckets) && (saveRunState?.() ?? true);
  const isSaved = save() || (shortenAppChats() && save());
  if (!isSaved) writePreference(RUN_STATE_KEY, null);
  countSave();
  return isSaved;
}

/** False if that was done before. */
function shortenAppChats(): boolean {
  if (keptPerAppChat === KEPT_PER_APP_CHAT_WHEN_FULL) return false;
  keptPerAppChat = KEPT_PER_APP_CHAT_WHEN_FULL;
  serialized = new WeakMap();
  storedBuckets = undefined;
  return true;
}

function writeBuckets(buckets: BucketMap): boolean {
  if (buckets === storedBuckets) return true;
  const entries = Object.entries(buckets).flatMap(([bucketId, messages]) => {
    const kept = bucketId.startsWith('edit:') ? Math.min(keptPerChat, keptPerAppChat) : keptPerChat;
    const text = serialized.get(messages) ?? serialize(messages, kept);
    serialized.set(messages, text);
    return text === '[]' ? [] : `${JSON.stringify(bucketId)}:${text}`;
  });
  if (!writeStored(`{${entries.join()}}`)) return false;
  storedBuckets = buckets;
  return true;
}

const serialize = (messages: ChatMessage[], kept: number) =>
  JSON.stringify(messages.filter(isStored).slice(-kept).map(storedForm));

/** Halves the number of messages stored per chat until they fit. */
export function persistNewestMessages(buckets: BucketMap, saveRunState?: SaveRunState): boolean {
  while (keptPerChat > 1) {
    keptPerChat = Math.ceil(keptPerChat / 2);
    serialized = new WeakMap();
    storedBuckets = undefined;
    if (persistMessages(buckets, saveRunState)) return true;
  }
  return false;
}

/** Whether the last save failed, so that the engine's transcript has newer messages. */
export const areStoredMessagesBehind = () =>
  shouldPersistMessagesInThisFrame() &&
  readPreference(STORAGE_KEY) !== null &&
  readPreference(RUN_STATE_KEY) === null;

/** A value that can't be read back counts as empty; the next write replaces it. */
export function loadPersistedMessages(): BucketMap {
  try {
    const loaded: BucketMap = {};
    for (const [bucketId, messages] of Object.entries(readStored())) {
      loaded[bucketId] = messages.filter((message) => !shouldDropStoredMessage(message));
    }
    return loaded;
  } catch {
    return {};
  }
}

/**
 * Cards of other agents reach the top frame too, which writes no transcripts. This keeps them
 * across a restart from either frame.
 */
export function persistA2AMirror(bucketId: string, live: ChatMessage[]): void {
  try {
    const stored = readStored();
    const messages = [...(stored[bucketId] ?? [])];
    for (const card of live) {
      if (!card.a2aSource) continue;
      const { messageId } = card.a2aSource;
      const index = messages.findIndex((message) => message.a2aSource?.messageId === messageId);
      const known = messages[index];
      if (known) messages[index] = { ...known, ...card, id: known.id || card.id };
      else messages.push(card);
    }
    const kept = messages.slice(-MAX_PERSISTED_MESSAGES);
    writeStored(JSON.stringify({ ...stored, [bucketId]: kept }));
  } catch {
    // The live card stays; only its copy for the next start is missing.
  }
}

function isStored(message: ChatMessage): boolean {
  return (
    !shouldDropStoredMessage(message) &&
    !shownOnlyPrefixes.some((prefix) => message.content.startsWith(prefix))
  );
}

/** Strips large fields: local storage holds only a few megabytes in total. */
function storedForm({ files: _inMemoryOnly, ...message }: ChatMessage): ChatMessage {
  const diff = readUpdateDiff(message.content);
  return {
    ...message,
    ...(diff && { content: updateDiffContent({ ...diff, preview: undefined }) }),
    ...(message.activities && { activities: trimActivitiesForPersistence(message.activities) }),
    ...(message.attachments && {
      attachments: message.attachments.map(({ preview_data_url: _preview, ...rest }) => rest),
    }),
  };
}

function readStored(): BucketMap {
  const text = localStorage.getItem(STORAGE_KEY);
  return text ? (JSON.parse(text) as BucketMap) : {};
}

function writeStored(text: string): boolean {
  storedBuckets = undefined;
  try {
    localStorage.setItem(STORAGE_KEY, text);
    return true;
  } catch {
    // Full or unavailable: memory keeps working and the last stored value stays.
    return false;
  }
}

function isTopFrame(): boolean {
  try {
    return typeof window === 'undefined' || window === window.top;
  } catch {
    return true;
  }
}
