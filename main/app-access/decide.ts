import { networkCapabilities } from '../../contracts/capabilities/registry.ts';
import { isSwitchedOff } from './allowed-capabilities.ts';
import { programRights, storeAnswer } from './answers.ts';
import { appAccessPorts } from './ports.ts';

/** What a page has opened with these works on, and the browser learns some of them only with a load. */
const pageCapabilities = [
  ...networkCapabilities,
  ...['camera', 'microphone', 'media_capture', 'location', 'usb', 'hid', 'serial', 'bluetooth'],
  ...['lan_listen', 'lan_discover', 'lan_advertise', 'lan_socket', 'lan_broadcast'],
];

/** Stores the user's decision, which counts at once. */
export const decide = (appId: string, capability: string, isGranted: boolean) =>
  changeRights(appId, () => storeAnswer(appId, capability, isGranted));

/** What the app is doing with a right that it loses ends at once. */
export function changeRights<T>(appId: string, change: () => T): T {
  const listOff = (names: string[]) => names.filter((one) => isSwitchedOff(appId, one));
  const [offInPages, offInPrograms] = [listOff(pageCapabilities), listOff(programRights)];
  const result = change();
  if (listOff(programRights).some((one) => !offInPrograms.includes(one))) {
    appAccessPorts.endPrograms(appId);
  }
  if (listOff(pageCapabilities).join() !== offInPages.join()) appAccessPorts.reloadPages(appId);
  return result;
}
