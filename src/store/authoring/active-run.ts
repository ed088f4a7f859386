// Where an app's running authoring run is resumed after its chat was closed or the shell reloaded.
import { create } from 'zustand';
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { isRecord, isText } from '../../../contracts/records.ts';
import { readPreference, writePreference } from '../ui/preferences.ts';

interface SdkActiveRunSnapshot {
  runId: string;
  /** The last event that the stored transcript contains. */
  sseSeq: number;
  /** The app that the run has installed. A page that resumes must be told again that it is shown. */
  pendingPaintAppId?: string | undefined;
}

/** The apps in which the app builder is at work. A run that a crash has cut off is not among them. */
export const useActiveRuns = create<{ appIds: readonly string[] }>(() => ({ appIds: [] }));

const keyOf = (appId: string) => `kivostrell_sdk_active_run:${appId}`;

export function loadSdkActiveRun(appId: string): SdkActiveRunSnapshot | undefined {
  const stored = parseJson(readPreference(keyOf(appId)) ?? '');
  if (!isRecord(stored) || !isText(stored.runId) || !stored.runId) return undefined;
  const { runId, sseSeq, pendingPaintAppId } = stored;
  return {
    runId,
    sseSeq: Number(sseSeq) || 0,
    pendingPaintAppId: isText(pendingPaintAppId) ? pendingPaintAppId : undefined,
  };
}

/** Fields that are left out keep their value, as long as the run is the same. */
export function saveSdkActiveRun(
  appId: string,
  run: Partial<SdkActiveRunSnapshot> & { runId: string },
): void {
  const stored = loadSdkActiveRun(appId);
  const kept = stored?.runId === run.runId ? stored : { sseSeq: 0 };
  writePreference(keyOf(appId), JSON.stringify({ ...kept, ...run }));
  const { appIds } = useActiveRuns.getState();
  if (!appIds.includes(appId)) useActiveRuns.setState({ appIds: [...appIds, appId] });
}

export function clearSdkActiveRun(appId: string): void {
  writePreference(keyOf(appId), null);
  useActiveRuns.setState(({ appIds }) => ({ appIds: appIds.filter((id) => id !== appId) }));
}
