// What the rest of the shell is told when a draft's chat starts and ends its work.
import { normalizeInstalledDraftAppId } from '../../../../contracts/package/draft-app-id.ts';
import { resolveMessageBucket } from '../../../bridge/buckets.ts';
import { appNameOf } from '../../../store/apps/app-entry.ts';
import { useAppStore } from '../../../store/apps/app-store.ts';
import { migrateSdkTranscriptStorage } from '../../../store/apps/transcript-links.ts';
import {
  clearSdkCreateSession,
  loadSdkCreateSessionForApp,
} from '../../../store/authoring/create-session.ts';
import { setBeingCreated } from '../../../store/authoring/creations.ts';
import { useBuildProgress } from '../../../store/build-progress.ts';
import { isInProgress } from '../../../store/build-session.ts';
import { MAIN_CHAT_BUCKET } from '../../../store/chat/message.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import type { ChatOutcome } from '../host/page-host.ts';

export function beginCreation(appId: string): void {
  setBeingCreated(appId, true);
  const { sessions, startSession, updatePhase } = useBuildProgress.getState();
  // There is one build session, and the main chat's agent may hold it.
  if (sessions.kivoagent && isInProgress(sessions.kivoagent)) return;
  const draft = useAppStore.getState().getApp(appId);
  const name = draft ? appNameOf(draft, useUIStore.getState().locale) : appId;
  const bucket = resolveMessageBucket({ appId, provider: MAIN_CHAT_BUCKET });
  startSession('kivoagent', appId, name, 'create', bucket);
  updatePhase('kivoagent', 'coding');
}

export async function endCreation(appId: string, outcome: ChatOutcome): Promise<void> {
  endBuild(appId, outcome);
  if (outcome.kind === 'delivered') {
    await openCreatedApp(appId, normalizeInstalledDraftAppId(outcome.installedAppId));
  } else if (outcome.kind === 'failed' && loadSdkCreateSessionForApp(appId)?.status === 'running') {
    clearSdkCreateSession(appId);
  }
  setBeingCreated(appId, false);
}

function endBuild(appId: string, outcome: ChatOutcome): void {
  const { sessions, setDone, setError, clearSession } = useBuildProgress.getState();
  if (sessions.kivoagent?.appId !== appId) return;
  if (outcome.kind === 'delivered') setDone('kivoagent', appId);
  else if (outcome.kind === 'failed') setError('kivoagent', appId, outcome.message);
  else clearSession();
}

/** Marks the app as new instead if the user has turned to something else. */
async function openCreatedApp(draftId: string, appId: string): Promise<void> {
  const apps = useAppStore.getState();
  const isWaitedFor = () => [draftId, appId].includes(useUIStore.getState().selectedAppId ?? '');
  if (!(await apps.refreshAppFromDisk(appId))) return;
  if (appId !== draftId) {
    migrateSdkTranscriptStorage(draftId, appId);
    if (!apps.replaceDraftWithInstalled(draftId, appId)) apps.removeDraftApp(draftId);
  }
  if (!isWaitedFor()) return apps.addNewBadge(appId);
  useUIStore.getState().selectKivo(appId);
  useUIStore.getState().setEditingAppId(appId);
}
