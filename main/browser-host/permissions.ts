// Every site in a browser partition gets exactly the permissions that the app's manifest declares.
import type { Session } from '@kivostrell/desktop-runtime/interface';
import { CAPABILITY_OF_PERMISSION } from '../../contracts/browser/permissions.ts';
import { ownValue } from '../../contracts/records.ts';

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
