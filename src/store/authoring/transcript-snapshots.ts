// The shell's copy of each authoring transcript. The page's own copy is lost whenever the server
// gets another port.
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { recordOf, recordsOf } from '../../../contracts/records.ts';
import { sdkTranscriptKey } from '../apps/transcript-links.ts';
import { readPreference, writePreference } from '../ui/preferences.ts';

export function loadSdkTranscriptSnapshot(appId: string): unknown[] | undefined {
  const stored = parseJson(readPreference(sdkTranscriptKey(appId)) ?? '');
  return Array.isArray(stored) ? stored : undefined;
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

export const saveSdkTranscriptSnapshot = (appId: string, messages: unknown[]): void =>
  writePreference(sdkTranscriptKey(appId), JSON.stringify(messages));
