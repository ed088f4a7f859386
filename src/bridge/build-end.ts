// What follows a run that worked on apps. Nothing is installed before the run has completed, since
// its files may still be rolled back.
import type { RunEndedEvent } from '@kivostrell/kivoagent/events';
import { desktopAPI } from '../desktop-api.ts';
import { failureOf, readAppFile, toJsonFile } from '../store/apps/app-files.ts';
import { useAppStore } from '../store/apps/app-store.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';
import { useBuildProgress } from '../store/build-progress.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { t } from '../store/translate.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { abandonRepair, handleKivoAgentAppReady, isDeliveryRepair } from './app-ready.ts';
import type { ReadyMarker } from './delivery/apply-patch.ts';
import { displayNameOf, dropBuildSession, findInstalledApp } from './delivery/build-tracking.ts';
import { claimsFinishedApp } from './delivery/completion-claim.ts';
import { runs } from './run-dispatch.ts';
import { type CurrentRun, isBuildRun, isFromUser, type PendingRun } from './run-types.ts';

/** Apps that a run wrote before it stopped to ask a question. A later run delivers them. */
const postponedApps = new Set<string>();

export async function endBuild(
  run: CurrentRun,
  ended: Omit<RunEndedEvent, 'runId'>,
): Promise<void> {
  if (ended.endedBy) {
    if (isDeliveryRepair(run)) abandonRepair(run.appId);
    return dropBuildSession();
  }
  if (ended.reason !== 'completed') {
    if (isBuildRun(run) && ended.reason === 'timeout' && !ended.resumable) {
      showRetryGate(run, 'timeout');
    }
    return failBuild(run);
  }
  // Also those that a program has written, or that the run found finished.
  for (const appId of ended.changedAppIds ?? []) run.build.noteChange(appId);
  const isWaiting = ended.waitingFor !== undefined || runs.isPaused(run.appId);
  const deliveries = new Map(run.build.deliveries);
  const owesApp = isDeliveryRepair(run) || (isBuildRun(run) && !findInstalledApp(run.appId));
  if (owesApp && deliveries.size === 0) deliveries.set(run.appId, undefined);
  let hasDelivered = false;
  for (const [appId, marker] of deliveries) {
    // The user may have pressed Stop meanwhile.
    if (runs.isAbandoned(run.runId)) return;
    if (!marker && isWaiting) postponedApps.add(appId);
    if (!marker && (isWaiting || !(await recoverBuild(run, appId)))) continue;
    const wasPostponed = postponedApps.delete(appId);
    if (marker && !wasPostponed && announcesNoChange(run, appId, marker)) continue;
    // A message in the main chat concerns whichever apps its run delivers.
    if (isFromUser(run) && appId !== run.appId) runs.feedback.resetRounds(appId);
    await handleKivoAgentAppReady(run, appId, marker ?? {});
    hasDelivered = true;
  }
  if (!hasDelivered && !isWaiting) endWithoutApp(run, ended.finalText);
}

/**
 * Only in the chat: a repair's marker also reports its outcome, so it is always taken. So is a resumed run's
 * for an app that was written before the program was closed, but not checked yet.
 */
function announcesNoChange(run: CurrentRun, appId: string, marker: ReadyMarker): boolean {
  if (!isFromUser(run) || marker.editPatch) return false;
  const { checkedAppIds } = useKivoAgentBridge.getState();
  if (run.isResume && !checkedAppIds.includes(appId)) return false;
  return findInstalledApp(appId) !== undefined && !run.build.mayHaveChanged(appId);
}

/** Says so if the run began an app, or claims to have finished one without having done anything. */
function endWithoutApp({ build, agentId }: CurrentRun, finalText: string): void {
  const hasBegun = build.session !== undefined;
  if (hasBegun) useBuildProgress.getState().clearSession('kivoagent');
  if (!hasBegun && (build.hasActed || !claimsFinishedApp(finalText))) return;
  const notice = { role: 'assistant' as const, content: t('bridge.noAppChanged') };
  useChatStore.getState().addMessage(agentId, notice);
}

/** For a run that broke off. */
export function failBuild(run: CurrentRun): void {
  if (isDeliveryRepair(run)) abandonRepair(run.appId);
  const { session } = run.build;
  if (session) useBuildProgress.getState().setError('kivoagent', session.appId);
}

/** The agent may have written the app and only omitted the marker. False if there is no app. */
async function recoverBuild(run: PendingRun, appId: string): Promise<boolean> {
  const has = async (name: string) => (await readAppFile(appId, name)) !== undefined;
  if (isDeliveryRepair(run) || (await has('manifest.json')) || (await has('kivo.json')))
    return true;
  if (!(await has('index.html'))) {
    console.warn(`[KivoAgent] All fallbacks failed for ${appId}`);
    if (isBuildRun(run)) showRetryGate(run);
    return false;
  }
  console.log(`[KivoAgent] found index.html without a manifest — synthesizing one for ${appId}`);
  const pending = useAppStore.getState().pendingApps.find(({ app_id }) => app_id === appId);
  const name = pending?.app_name || displayNameOf(appId);
  const manifest = { id: appId, name, version: '1.0.0', description: '', capabilities: [] };
  const writing = desktopAPI()?.appManifestWrite?.(appId, toJsonFile(manifest));
  await failureOf(`writing the manifest of ${appId}`, writing);
  return true;
}

function showRetryGate({ appId, agentId, op }: PendingRun, reason?: 'timeout'): void {
  const title = t(reason === 'timeout' ? 'bridge.buildTimedOut' : 'bridge.buildFailed');
  useBuildProgress.getState().setError('kivoagent', appId, title, agentId);
  useUIStore.getState().askInTurn({
    id: `retry-${appId}`,
    type: 'pause',
    title,
    options: [
      { id: 'confirm', label: t('bridge.retryBuild') },
      { id: 'cancel', label: t('bridge.cancel'), variant: 'danger' },
    ],
    meta: { appId, agentId, op },
  });
}
