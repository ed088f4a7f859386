// Handles a build that ended without an app-ready marker.
import { desktopAPI } from '../desktop-api.ts';
import { useBuildProgress } from '../store/build-progress.ts';
import { t } from '../store/translate.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { handleKivoAgentAppReady } from './app-ready.ts';
import type { PendingRun } from './run-types.ts';

/** The agent may have written the whole app and only omitted the marker. */
export async function recoverBuild(run: PendingRun): Promise<void> {
  const { appId, op, agentId } = run;
  const read = async (fileName: string) =>
    desktopAPI()
      ?.kivoagentReadAppFile?.(appId, fileName)
      .catch(() => null);
  if ((await read('kivo.json')) || (await read('index.html'))) {
    useBuildProgress.getState().clearSession('kivoagent');
    await handleKivoAgentAppReady(appId, op, {}, agentId);
    return;
  }
  console.warn(`[KivoAgent] All fallbacks failed for ${appId} — showing retry card`);
  showRetryGate(run);
}

export function showRetryGate({ appId, agentId, op }: PendingRun, reason?: 'timeout'): void {
  const title = t(reason === 'timeout' ? 'bridge.buildTimedOut' : 'bridge.buildFailed');
  useBuildProgress.getState().setError('kivoagent', appId, title, agentId);
  useUIStore.getState().setActiveGate({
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
