import { handleOrReject } from '../ipc/registry.ts';
import { getAppPermissions } from './permission-store.ts';

export function start(): void {
  handleOrReject('app-permissions:list', (appId, declaredCapabilities) => ({
    ok: true,
    permissions: getAppPermissions().list(appId, declaredCapabilities ?? []),
  }));
  handleOrReject('app-permissions:set', (appId, capability, granted) => ({
    ok: true,
    permission: getAppPermissions().set(appId, capability, Boolean(granted)),
  }));
  handleOrReject('app-permissions:reset', (appId, capability) => {
    getAppPermissions().reset(appId, capability);
    return { ok: true };
  });
}
