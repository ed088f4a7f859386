import type { AppPermissionEntry } from '../../contracts/ipc/app-permissions.ts';
import { handleOrReject } from '../ipc/registry.ts';
import { findAnswer, programRights } from './answers.ts';
import { changeRights, decide } from './decide.ts';
import { getAppPermissions } from './permission-store.ts';
import { appAccessPorts } from './ports.ts';

export function start(): void {
  handleOrReject('app-permissions:list', (appId, declaredCapabilities) => ({
    ok: true,
    permissions: getAppPermissions()
      .list(appId, declaredCapabilities ?? [])
      .map(withSharedAnswer),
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

/** An answer about one right to run programs decides on the others, too. */
function withSharedAnswer(entry: AppPermissionEntry): AppPermissionEntry {
  const { appId, capability, source } = entry;
  if (source === 'stored' || !programRights.includes(capability)) return entry;
  const granted = findAnswer(appId, capability);
  return granted === undefined ? entry : { ...entry, granted, source: 'stored' };
}

const withdrawApprovals = (appId: string, id?: string) =>
  Promise.all(appAccessPorts.approvalStores.map((store) => store.withdraw(appId, id)));
