import { handleOrReject } from '../ipc/registry.ts';
import { isSwitchedOff, networkCapabilities } from './allowed-capabilities.ts';
import { getAppPermissions } from './permission-store.ts';
import { appAccessPorts } from './ports.ts';

export function start(): void {
  handleOrReject('app-permissions:list', (appId, declaredCapabilities) => ({
    ok: true,
    permissions: getAppPermissions().list(appId, declaredCapabilities ?? []),
  }));
  handleOrReject('app-permissions:set', (appId, capability, granted) => ({
    ok: true,
    permission: change(appId, () => getAppPermissions().set(appId, capability, Boolean(granted))),
  }));
  handleOrReject('app-permissions:reset', (appId, capability) => {
    change(appId, () => getAppPermissions().reset(appId, capability));
    return { ok: true };
  });
}

function change<T>(appId: string, decide: () => T): T {
  const readNetwork = () => networkCapabilities.map((one) => isSwitchedOff(appId, one)).join();
  const before = readNetwork();
  const result = decide();
  if (readNetwork() !== before) appAccessPorts.reloadPages(appId);
  return result;
}
