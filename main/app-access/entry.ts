import { handleOrReject } from '../ipc/registry.ts';
import { changeRights, decide } from './decide.ts';
import { getAppPermissions } from './permission-store.ts';
import { appAccessPorts } from './ports.ts';

export function start(): void {
  handleOrReject('app-permissions:list', (appId, declaredCapabilities) => ({
    ok: true,
    permissions: getAppPermissions().list(appId, declaredCapabilities ?? []),
  }));
  handleOrReject('app-permissions:set', (appId, capability, granted) => ({
    ok: true,
    permission: decide(appId, capability, Boolean(granted)),
  }));
  handleOrReject('app-permissions:reset', async (appId, capability) => {
    changeRights(appId, () => getAppPermissions().reset(appId, capability));
    if (!capability) await withdrawApprovals(appId);
    return { ok: true };
  });
  handleOrReject('app-permissions:approvals', async (appId) => {
    const lists = appAccessPorts.approvalStores.map((store) => store.list(appId));
    return { ok: true, approvals: (await Promise.all(lists)).flat() };
  });
  handleOrReject('app-permissions:withdraw', async (appId, id) => {
    await withdrawApprovals(appId, id);
    return { ok: true };
  });
}

const withdrawApprovals = (appId: string, id?: string) =>
  Promise.all(appAccessPorts.approvalStores.map((store) => store.withdraw(appId, id)));
