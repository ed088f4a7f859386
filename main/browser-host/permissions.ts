// Every site in a browser partition gets exactly the permissions that the app's manifest declares and
// the user has not switched off.
import type { Session } from '@kivostrell/desktop-runtime/interface';
import { CAPABILITY_OF_PERMISSION } from '../../contracts/browser/permissions.ts';
import { ownValue } from '../../contracts/records.ts';

/** `capabilities` is the manifest's raw list: most of these names are not in the catalog. */
export function applyPartitionPermissionPolicy(
  session: Session,
  capabilities: unknown,
  isAllowed: (capability: string) => boolean,
): void {
  session.handlePermissions(({ permission }) => {
    const capability = ownValue(CAPABILITY_OF_PERMISSION, permission);
    const isDeclared = Array.isArray(capabilities) && capabilities.includes(capability);
    if (capability && isDeclared && isAllowed(capability)) return true;
    console.warn(
      `[partition-permissions] denied "${permission}" — declare in manifest.capabilities to allow`,
    );
    return false;
  });
}
