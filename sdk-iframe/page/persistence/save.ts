// Saves the transcript in the page and in the host, together with the point at which to resume.
import { postToHost } from '../host/channel.ts';
import { getState, transcript } from '../state.ts';
import { writePageCopy } from './page-copy.ts';

const minDelayMs = 120;
/** Saving blocks the page, so a long transcript is saved less often. */
const charactersPerMs = 1000;
const maxSnapshotLength = 4_500_000;

let timer: ReturnType<typeof setTimeout> | undefined;
let saved = { json: '', position: '' };

export function scheduleSave(): void {
  timer ??= setTimeout(saveNow, Math.max(minDelayMs, saved.json.length / charactersPerMs));
}

export function saveNow(): void {
  clearTimeout(timer);
  timer = undefined;
  const { config, isEmbedded, lastRunId, closingRun, run: activeRun } = getState();
  const { appId } = config;
  // A closing run counts as active: after a reload, the host must still learn of its end.
  const run = activeRun ?? closingRun;
  const messages = transcript.getMessages();
  const json = JSON.stringify(messages);
  const position = `${appId} ${run?.id} ${run?.lastSeq}`;
  if (!appId || (json === saved.json && position === saved.position)) return;
  saved = { json, position };
  writePageCopy(appId, json, run);
  if (!isEmbedded) return;
  postToHost({
    type: 'transcript_snapshot',
    appId,
    messages: json.length > maxSnapshotLength ? dropOldest(messages) : messages,
    runId: lastRunId ?? undefined,
    sseSeq: run?.lastSeq ?? 0,
    runtimeMode: 'sdk',
    active: run !== null,
  });
}

function dropOldest(items: unknown[]): unknown[] {
  const rest = items.slice(Math.max(1, Math.floor(items.length * 0.2)));
  return JSON.stringify(rest).length > maxSnapshotLength ? dropOldest(rest) : rest;
}
