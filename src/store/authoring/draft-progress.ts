import { loadSdkActiveRun } from './active-run.ts';
import { loadSdkCreateSessionForApp } from './create-session.ts';
import { readDraftInput } from './draft-inputs.ts';
import { loadSdkTranscriptSnapshot } from './transcript-snapshots.ts';

/** Whether the draft's first message has been sent. */
export const hasDraftStarted = (appId: string): boolean =>
  Boolean(
    loadSdkCreateSessionForApp(appId) ||
      loadSdkActiveRun(appId) ||
      loadSdkTranscriptSnapshot(appId)?.length,
  );

/** Another app may take the place of a draft only as long as the user has put nothing into it. */
export function isDraftUntouched(appId: string): boolean {
  const { text, attachments, uploadCount } = readDraftInput(appId);
  return !text.trim() && attachments.length + uploadCount === 0 && !hasDraftStarted(appId);
}
