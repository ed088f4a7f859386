// Keeps the unsent message: when a new app is ready, its editor's page replaces the draft's page.
import type { TranscriptSources } from '../persistence/page-copy.ts';
import { readStorage, writeStorage } from '../persistence/storage.ts';
import { getState, setState, usePageState } from '../state.ts';

const keyOf = (appId: string) => `kivostrell_unsent:${appId}`;

export function startKeepingUnsentText(): void {
  usePageState.subscribe(({ draft, config }, previous) => {
    if (draft !== previous.draft) writeStorage(keyOf(config.appId), draft || null);
  });
}

export function restoreUnsentText({ appId, transcriptAliasFromAppId }: TranscriptSources): void {
  const draftKey = keyOf(transcriptAliasFromAppId || appId);
  const text = readStorage(keyOf(appId)) ?? readStorage(draftKey);
  writeStorage(draftKey, null);
  const { draft, isReadOnly } = getState();
  if (text && !draft && !isReadOnly) setState({ draft: text });
}
