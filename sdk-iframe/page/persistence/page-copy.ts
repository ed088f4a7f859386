// The page's own copy of each transcript. It is lost with the server's port, which is in the origin.
import { mergeTranscriptRaw } from '../../../contracts/authoring/merge-transcripts.ts';
import type { PageInitConfig } from '../../../contracts/authoring/page-messages.ts';
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { isOneOf, isRecord, isText } from '../../../contracts/records.ts';
import type { Run } from '../state.ts';
import { messageId, type TranscriptMessage } from '../transcript/store/messages.ts';
import { readStorage, writeStorage } from './storage.ts';

export type TranscriptSources = Pick<
  PageInitConfig,
  'appId' | 'transcriptSnapshot' | 'transcriptAliasFromAppId' | 'transcriptAliasSnapshot'
>;

const transcriptKey = (appId: string) => `kivostrell_transcript:${appId}`;
const positionKey = (appId: string) => `kivostrell_transcript_position:${appId}`;

/** Also records how many of the run's events the copy holds. */
export function writePageCopy(appId: string, json: string, run: Run | null): void {
  const isWritten = writeStorage(transcriptKey(appId), json);
  // An outdated copy would bring back items that have since been removed.
  if (!isWritten) writeStorage(transcriptKey(appId), null);
  const position = isWritten && run ? JSON.stringify({ runId: run.id, seq: run.lastSeq }) : null;
  writeStorage(positionKey(appId), position);
}

export function readStoredSeq(appId: string, runId: string): number {
  const position = parseJson(readStorage(positionKey(appId)) ?? '');
  return isRecord(position) && position.runId === runId ? Number(position.seq) : 0;
}

/** Merges the copies of page and host, and takes over those of the app's draft. */
export function loadTranscript(init: TranscriptSources): TranscriptMessage[] {
  const { appId, transcriptAliasFromAppId: aliasId } = init;
  const hasAlias = isText(aliasId) && aliasId !== appId;
  const fromHost = (list: unknown) => (Array.isArray(list) ? JSON.stringify(list) : null);
  const merged = [
    readStorage(transcriptKey(appId)),
    ...(hasAlias
      ? [readStorage(transcriptKey(aliasId)), fromHost(init.transcriptAliasSnapshot)]
      : []),
    fromHost(init.transcriptSnapshot),
  ].reduce(mergeTranscriptRaw);
  if (hasAlias && writeStorage(transcriptKey(appId), merged)) {
    writeStorage(transcriptKey(aliasId), null);
  }
  const items = parseJson(merged ?? '');
  return Array.isArray(items) ? items.flatMap(restoreItem) : [];
}

/** Drops what cannot be rendered, and converts the older form `{role, content}`. */
function restoreItem(item: unknown): TranscriptMessage[] {
  if (!isRecord(item) || item.source === 'typing_indicator') return [];
  const id = isText(item.id) ? item.id : messageId('restored');
  const text = item.text ?? item.content;
  if (isText(text) && item.role === 'user') {
    return [{ type: 'user_message', id, text, selectedElements: [], attachedFiles: [] }];
  }
  if (isText(text) && item.role === 'assistant') {
    return [{ type: 'assistant_text', id, text, status: 'done' }];
  }
  const isSound = isOneOf(['tool_use', 'task'], item.type)
    ? typeof item.title === 'string'
    : item.type === 'card'
      ? isRecord(item.payload)
      : typeof item.text === 'string' && isText(item.type);
  return isSound ? [{ ...item, id } as unknown as TranscriptMessage] : [];
}
