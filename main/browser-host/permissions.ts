// Every site in a browser partition gets exactly the permissions that the app's manifest declares.
import type { Session } from '@kivostrell/desktop-runtime/interface';
import { ownValue } from '../../contracts/records.ts';

const CAPABILITY_OF_PERMISSION: Readonly<Record<string, string>> = {
  media: 'media_capture',
  microphone: 'microphone',
  camera: 'camera',
  'display-capture': 'media_capture',
  geolocation: 'geolocation',
  notifications: 'notifications',
  push: 'notifications',
  midi: 'midi',
  midiSysex: 'midi',
  fullscreen: 'fullscreen',
  'clipboard-read': 'clipboard-read',
  'clipboard-write': 'clipboard-write',
};

/** `capabilities` is the manifest's raw list: most of these names are not in the catalog. */
export function applyPartitionPermissionPolicy(session: Session, capabilities: unknown): void {
  session.handlePermissions(({ permission }) => {
    const capability = ownValue(CAPABILITY_OF_PERMISSION, permission);
    if (capability && Array.isArray(capabilities) && capabilities.includes(capability)) return true;
    console.warn(
      `[partition-permissions] denied "${permission}" — declare in manifest.capabilities to allow`,
    );
    return false;
  });
}
