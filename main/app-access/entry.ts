import { handleOrReject } from '../ipc/registry.ts';
import { isSwitchedOff, networkCapabilities } from './allowed-capabilities.ts';
import { programRights, storeAnswer } from './answers.ts';
import { getAppPermissions } from './permission-store.ts';
import { appAccessPorts } from './ports.ts';

/** What a page has opened with these works on, and the browser learns some of them only with a load. */
const pageCapabilities = [
  ...networkCapabilities,
  ...['camera', 'microphone', 'media_capture', 'location', 'usb', 'hid', 'serial', 'bluetooth'],
  ...['lan_listen', 'lan_discover', 'lan_advertise', 'lan_socket', 'lan_broadcast'],
];

export function start(): void {
  handleOrReject('app-permissions:list', (appId, declaredCapabilities) => ({
    ok: true,
    permissions: getAppPermissions().list(appId, declaredCapabilities ?? []),
  }));
  handleOrReject('app-permissions:set', (appId, capability, granted) => ({
    ok: true,
    permission: change(appId, () => storeAnswer(appId, capability, Boolean(granted))),
  }));
  handleOrReject('app-permissions:reset', async (appId, capability) => {
    change(appId, () => getAppPermissions().reset(appId, capability));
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

/** What the app is doing with a right that it loses ends at once. */
function change<T>(appId: string, decide: () => T): T {
  const listOff = (names: string[]) => names.filter((one) => isSwitchedOff(appId, one));
  const [offInPages, offInPrograms] = [listOff(pageCapabilities), listOff(programRights)];
  const result = decide();
  if (listOff(programRights).some((one) => !offInPrograms.includes(one))) {
    appAccessPorts.endPrograms(appId);
  }
  if (listOff(pageCapabilities).join() !== offInPages.join()) appAccessPorts.reloadPages(appId);
  return result;
}
