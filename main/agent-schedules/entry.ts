import type { EngineOptions } from '@kivostrell/kivoagent';
import type { ApprovalStore } from '../app-access/ports.ts';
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

/** Loads a closed app for them, unseen. */
export function deliverPushes(appId: string): void {
  const deliver = async () => {
    if (!getPushStore()?.getPendingPayloads(appId).length) return;
    await (await schedules.load()).replayPendingPushesForApp(appId);
  };
  deliver().catch((error) => console.warn(`[kivoagent:agent-push] ${appId}:`, error));
}

export function onAppShown(appId: string): void {
  deliverPushes(appId);
  const renew = async () => {
    const hasApprovals = (await approvals.load()).listApprovals(appId).length > 0;
    if (hasApprovals) await (await schedules.load()).renewApprovals(appId);
  };
  renew().catch((error) => console.warn(`[agent-schedules] ${appId}:`, error));
}

export const createViewCompanion: CreateViewCompanion = ({ appId }) => ({
  onShown: () => onAppShown(appId),
});

export const scheduleApprovals: ApprovalStore = {
  async list(appId) {
    const tools = (await approvals.load()).listApprovals(appId).map(({ tool_name }) => tool_name);
    return [...new Set(tools)].map((subject) => {
      return { id: `schedule:${subject}`, kind: 'scheduledTool', appId, subject };
    });
  },
  async withdraw(appId, id) {
    const { forgetApprovals, withdrawApproval } = await approvals.load();
    if (id === undefined) forgetApprovals(appId);
    else if (id.startsWith('schedule:')) withdrawApproval(appId, id.slice('schedule:'.length));
  },
};

export const removeAppSchedules = async (appId: string) =>
  (await schedules.load()).removeAppSchedules(appId);
