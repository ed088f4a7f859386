import { trimActivitiesForPersistence } from '@kivostrell/ui/narrative';
import { CHATS_STORAGE_KEY, type ShellStorage } from '../../../contracts/shell-storage.ts';
import {
  type BucketMap,
  type ChatMessage,
  readUpdateDiff,
  shouldDropStoredMessage,
  updateDiffContent,
} from './message.ts';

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

// A changed message or chat is a new object, so nothing else is serialized again. Null is not stored.
const serializedMessages = new WeakMap<ChatMessage, string | null>();
const serializedChats = new WeakMap<ChatMessage[], readonly string[]>();

export function persistMessages(buckets: BucketMap): void {
  const chats = Object.entries(buckets).map(
    ([id, messages]) => [id, toStoredTexts(messages)] as const,
  );
  saveChats(chats);
}

/** The newest messages, each as JSON. */
export function toStoredTexts(messages: ChatMessage[]): readonly string[] {
  let newest = serializedChats.get(messages);
  if (newest) return newest;
  const texts: string[] = [];
  for (let at = messages.length - 1; at >= 0 && texts.length < MAX_PERSISTED_MESSAGES; at--) {
    const text = serializeMessage(messages[at] as ChatMessage);
    if (text !== null) texts.push(text);
  }
  newest = texts.reverse();
  serializedChats.set(messages, newest);
  return newest;
}

function serializeMessage(message: ChatMessage): string | null {
  let text = serializedMessages.get(message);
  if (text === undefined) {
    text = isStored(message) ? JSON.stringify(storedForm(message)) : null;
    serializedMessages.set(message, text);
  }
  return text;
}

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
  if (shouldPersistMessagesInThisFrame()) return;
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
    const chats = Object.entries({ ...stored, [bucketId]: messages });
    saveChats(chats.map(([id, list]) => [id, toStoredTexts(list)]));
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

/** Strips large fields, which are only shown until the next start. */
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
  const text = localStorage.getItem(CHATS_STORAGE_KEY);
  return text ? (JSON.parse(text) as BucketMap) : {};
}

/** Outside the desktop, chats are not stored. */
const saveChats = (chats: (readonly [id: string, messages: readonly string[]])[]) =>
  (localStorage as ShellStorage).saveChats?.(new Map(chats));

function isTopFrame(): boolean {
  try {
    return typeof window === 'undefined' || window === window.top;
  } catch {
    return true;
  }
}
