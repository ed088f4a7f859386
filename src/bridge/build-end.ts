// What becomes of a build that ended without a word about its app.
import { desktopAPI } from '../desktop-api.ts';
import { useBuildProgress } from '../store/build-progress.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { handleKivoAgentAppReady } from './app-ready.ts';
import type { PendingRun } from './run-types.ts';

/** The agent may have written the whole app and only forgotten to say so. */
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
  const { locale, setActiveGate } = useUIStore.getState();
  const inLocale = (zh: string, en: string) => (locale === 'zh' ? zh : en);
  const title =
    reason === 'timeout'
      ? inLocale('⏱ AI 处理超时', '⏱ AI processing timed out')
      : inLocale('❌ 创建遇到问题', '❌ Build encountered an error');
  useBuildProgress.getState().setError('kivoagent', appId, title, agentId);
  setActiveGate({
    id: `retry-${appId}`,
    type: 'pause',
    title,
    options: [
      { id: 'confirm', label: inLocale('重试', 'Retry') },
      { id: 'cancel', label: inLocale('取消', 'Cancel'), variant: 'danger' },
    ],
    meta: { appId, agentId, op },
  });
}
