// Keeps the unsent message: when a new app is ready, its editor's page replaces the draft's page.
import { passOnPasted } from '@kivostrell/ui/composer/pasted-texts';
import { postToHost } from '../host/channel.ts';
import type { TranscriptSources } from '../persistence/page-copy.ts';
import { readStorage, writeStorage } from '../persistence/storage.ts';
import { getState, setState, usePageState } from '../state.ts';

const keyOf = (appId: string) => `kivostrell_unsent:${appId}`;

export function startKeepingUnsentText(): void {
  usePageState.subscribe(({ draft, config }, previous) => {
    if (draft === previous.draft) return;
    writeStorage(keyOf(config.appId), draft || null);
    postToHost({ type: 'unsent_text', text: draft });
  });
  passOnPasted((text) => postToHost({ type: 'pasted_text', text }));
}

export function restoreUnsentText(init: TranscriptSources): void {
  const { appId, transcriptAliasFromAppId } = init;
  const draftKey = keyOf(transcriptAliasFromAppId || appId);
  const text = readStorage(keyOf(appId)) ?? readStorage(draftKey);
  writeStorage(draftKey, null);
  const { draft, isReadOnly } = getState();
  if (text && !draft && !isReadOnly) setState({ draft: text });
}
