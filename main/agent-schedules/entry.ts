import type { EngineOptions } from '@kivostrell/kivoagent';
import type { CreateViewCompanion } from '../app-views/companion.ts';
import { lazy } from '../core/lazy.ts';
import { getPushStore } from '../engine-bridge/engine-module.ts';
import { handleOrReject } from '../ipc/registry.ts';
import { answerPreauthRequest, listPreauthRequests } from './preauth-requests.ts';

const schedules = lazy(() => import('./schedules.ts'));
const approvals = lazy(() => import('./approvals.ts'));

export function start(): void {
  handleOrReject('kivoagent:cron:compute-fingerprint', async (request) =>
    (await approvals.load()).approveTool(request),
  );
  handleOrReject('kivoagent:cron:preauth-pending', listPreauthRequests);
  handleOrReject('kivoagent:cron:preauth-reply', answerPreauthRequest);
}

export const createEngineGuards = (): Partial<EngineOptions> => ({
  isPreauthorized: async (appId, fingerprint) =>
    (await approvals.load()).isPreauthorized(appId, fingerprint),
  guardJob: async (job, run) => (await schedules.load()).guardJob(job, run),
});

export function replayPushes(appId: string): void {
  const replay = async () => {
    if (!getPushStore()?.getPendingPayloads(appId).length) return;
    await (await schedules.load()).replayPendingPushesForApp(appId);
  };
  replay().catch((error) => console.warn(`[kivoagent:agent-push] ${appId}:`, error));
}

export const createViewCompanion: CreateViewCompanion = ({ appId }) => ({
  onShown: () => replayPushes(appId),
});

export const removeAppSchedules = async (appId: string) =>
  (await schedules.load()).removeAppSchedules(appId);
