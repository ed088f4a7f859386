import type { PermissionRequest } from '@kivostrell/desktop-runtime/interface';
import type { KivoCapability } from '../../contracts/capabilities/tiers.ts';
import { ownValue } from '../../contracts/records.ts';
import { getAppPermissions } from '../app-access/permission-store.ts';
import { isAddressOfApp } from '../app-content/address.ts';
import type { AppViewEntry } from './view-entry.ts';

const requiredCapabilities: Readonly<Record<string, KivoCapability>> = {
  media: 'media_capture',
  'display-capture': 'media_capture',
  microphone: 'microphone',
  camera: 'camera',
};

/** Decides the browser's permission requests in the default session. `entry` is the asking view. */
export function isPermitted(
  { permission, url }: Pick<PermissionRequest, 'permission' | 'url'>,
  entry: Pick<AppViewEntry, 'appId' | 'capabilities'> | undefined,
): boolean {
  // Any web page may write to the clipboard after a click.
  if (permission === 'clipboard-write') return true;
  // Frames from other sites don't inherit the app's capabilities.
  if (!entry || !isAddressOfApp(entry.appId, url)) return false;
  const capability = ownValue(requiredCapabilities, permission);
  if (!capability || !entry.capabilities.includes(capability)) return false;
  // The user may have switched a declared capability off.
  return getAppPermissions().isAllowed(entry.appId, capability, true);
}
