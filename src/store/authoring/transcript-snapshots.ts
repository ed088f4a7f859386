// The shell's copy of each authoring transcript. The page's own copy is lost whenever the server
// gets another port.
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { recordOf, recordsOf } from '../../../contracts/records.ts';
import { listTranscriptAppIds, sdkTranscriptKey } from '../apps/transcript-links.ts';
import { readPreference, writePreference } from '../ui/preferences.ts';

/** For all apps together. Local storage holds about five million, and the chats need room too. */
export const SNAPSHOT_BUDGET_CHARACTERS = 2_500_000;
/** App ids, the most recently saved last. */
const ORDER_KEY = 'kivostrell_sdk_transcript_order';

export function loadSdkTranscriptSnapshot(appId: string): unknown[] | undefined {
  return readList(sdkTranscriptKey(appId));
}

/** Whether the agent's last word is a question that the user has not answered. */
export function hasOpenQuestion(appId: string): boolean {
  const items = recordsOf(loadSdkTranscriptSnapshot(appId));
  const isAnswer = ({ type }: Record<string, unknown>) =>
    type === 'user_message' || type === 'choice_tag';
  return items.slice(items.findLastIndex(isAnswer) + 1).some(({ cardType, source, payload }) => {
    return cardType === 'ask' && source === 'llm' && !recordOf(payload).resolved;
  });
}

/** Makes room by dropping the oldest items of the transcripts that were saved longest ago. */
export function saveSdkTranscriptSnapshot(appId: string, messages: unknown[]): void {
  const order = readList(ORDER_KEY) ?? [];
  const others = listTranscriptAppIds()
    .filter((id) => id !== appId)
    .sort((one, other) => order.indexOf(one) - order.indexOf(other));
  const text = encodeWithin(messages, SNAPSHOT_BUDGET_CHARACTERS);
  let room = SNAPSHOT_BUDGET_CHARACTERS - text.length;
  for (const id of others.toReversed()) {
    let stored = readPreference(sdkTranscriptKey(id)) ?? '';
    if (stored.length > Math.max(room, '[]'.length)) {
      stored = encodeWithin(loadSdkTranscriptSnapshot(id) ?? [], room);
      writePreference(sdkTranscriptKey(id), stored);
    }
    room -= stored.length;
  }
  writePreference(sdkTranscriptKey(appId), text);
  if (order.at(-1) !== appId) writePreference(ORDER_KEY, JSON.stringify([...others, appId]));
}

/** The transcript of a deleted app stays for a reinstall, but makes room before all others. */
export function demoteSdkTranscript(appId: string): void {
  const order = readList(ORDER_KEY) ?? [];
  if (!order.includes(appId)) return;
  const others = order.filter((id) => id !== appId);
  writePreference(ORDER_KEY, JSON.stringify([appId, ...others]));
}

function encodeWithin(messages: unknown[], limit: number): string {
  const text = JSON.stringify(messages);
  if (text.length <= limit || messages.length === 0) return text;
  return encodeWithin(messages.slice(Math.max(1, Math.floor(messages.length * 0.2))), limit);
}

function readList(key: string): unknown[] | undefined {
  const stored = parseJson(readPreference(key) ?? '');
  return Array.isArray(stored) ? stored : undefined;
}
