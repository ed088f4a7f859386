// The stored authoring transcripts, as far as they tie app ids together. A transcript is what lets an
// interrupted draft be resumed; an alias names the draft that an installed app grew from.
import { mergeTranscriptRaw } from '../../../contracts/authoring/merge-transcripts.ts';
import { isSdkDraftAppId } from '../../../contracts/package/draft-app-id.ts';
import { TRANSCRIPT_STORAGE_PREFIX } from '../../../contracts/shell-storage.ts';
import { writePreference } from '../ui/preferences.ts';

const ALIAS_PREFIX = 'kivostrell_sdk_transcript_alias:';
const storageNames = ['localStorage', 'sessionStorage'] as const;
type StorageName = (typeof storageNames)[number];

interface TranscriptAlias {
  installedId: string;
  draftId: string;
}

export const sdkTranscriptKey = (appId: string) => TRANSCRIPT_STORAGE_PREFIX + appId;

export const listTranscriptAppIds = () => idsAfter(TRANSCRIPT_STORAGE_PREFIX, 'localStorage');

export function listTranscriptAliases(): TranscriptAlias[] {
  return storageNames.flatMap((name) =>
    idsAfter(ALIAS_PREFIX, name).flatMap((installedId) => {
      const draftId = globalThis[name].getItem(ALIAS_PREFIX + installedId);
      return draftId && draftId !== installedId ? { installedId, draftId } : [];
    }),
  );
}

export function persistSdkTranscriptAlias(draftId: string, installedId: string): void {
  for (const name of storageNames) {
    tryStorage(name, (storage) => storage.setItem(ALIAS_PREFIX + installedId, draftId));
  }
}

/** The app itself, the draft it grew from and the app that was installed from it. */
export function listRelatedAppIds(appId: string): string[] {
  const related = listTranscriptAliases()
    .map(({ installedId, draftId }) => [installedId, draftId])
    .filter((pair) => pair.includes(appId));
  return [...new Set([appId, ...related.flat()])];
}

/** Keeps the original when the storage refuses the merged transcript. */
export function migrateSdkTranscriptStorage(fromId: string, toId: string): void {
  if (!fromId || !toId || fromId === toId) return;
  const [from, to] = [sdkTranscriptKey(fromId), sdkTranscriptKey(toId)];
  tryStorage('localStorage', (storage) => {
    const merged = mergeTranscriptRaw(storage.getItem(to), storage.getItem(from));
    if (merged) storage.setItem(to, merged);
    storage.removeItem(from);
  });
}

/** A transcript that an alias points to belongs to the installed app, not to a draft. */
export function hasSdkDraftRecoveryState(appId: string): boolean {
  if (!isSdkDraftAppId(appId) || !listTranscriptAppIds().includes(appId)) return false;
  return !listTranscriptAliases().some(({ draftId }) => draftId === appId);
}

export function forgetSdkDraftRecoveryState(appId: string): void {
  if (hasSdkDraftRecoveryState(appId)) writePreference(sdkTranscriptKey(appId), null);
}

function idsAfter(prefix: string, name: StorageName): string[] {
  const keys = tryStorage(name, (storage) =>
    Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? ''),
  );
  return (keys ?? []).flatMap((key) => (key.startsWith(prefix) && key.slice(prefix.length)) || []);
}

/** Undefined when the storage is unavailable or full. */
function tryStorage<T>(name: StorageName, use: (storage: Storage) => T): T | undefined {
  try {
    return use(globalThis[name]);
  } catch {
    return undefined;
  }
}
