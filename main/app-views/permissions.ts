import type { PermissionRequest } from '@kivostrell/desktop-runtime/interface';
import type { KivoCapability } from '../../contracts/capabilities/tiers.ts';
import { isSwitchedOff } from '../app-access/allowed-capabilities.ts';
import { isAddressOfApp } from '../app-content/address.ts';
import type { AppViewEntry } from './view-entry.ts';

/** Decides the browser's permission requests in the default session. `entry` is the asking view. */
export function isPermitted(
  { permission, url, devices = [] }: Omit<PermissionRequest, 'page'>,
  entry: Pick<AppViewEntry, 'appId' | 'capabilities'> | undefined,
): boolean {
  // Any web page may write to the clipboard after a click.
  if (permission === 'clipboard-write') return true;
  // Frames from other sites don't inherit the app's capabilities.
  if (!entry || !isAddressOfApp(entry.appId, url)) return false;
  // The user may have switched a declared capability off.
  const isOn = (capability: string) => !isSwitchedOff(entry.appId, capability);
  const has = (capability: KivoCapability) =>
    entry.capabilities.includes(capability) && isOn(capability);
  switch (permission) {
    case 'media':
      if (has('media_capture')) return devices.every(isOn);
      // Other apps are served with a policy that excludes the devices they may not use.
      return devices.length > 0 && devices.every((one) => one !== 'display-capture' && has(one));
    case 'display-capture':
      return has('media_capture');
    case 'geolocation':
      return has('location');
    case 'fullscreen':
      return has('fullscreen');
    default:
      return false;
  }
}
