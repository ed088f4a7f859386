// Every site in a browser partition gets exactly the permissions that the app's manifest declares and
// the user has not switched off.
import type { Page, Session } from '@kivostrell/desktop-runtime/interface';
import { CAPABILITY_OF_PERMISSION } from '../../contracts/browser/permissions.ts';
import { ownValue } from '../../contracts/records.ts';

export interface BrowserAppRights {
  /** The manifest's raw list: most of these names are not in the catalog. */
  capabilities: unknown;
  isAllowed(capability: string): boolean;
}

/** Apps may share a partition, so the rights are those of the app that shows the page. */
export function applyPartitionPermissionPolicy(
  session: Session,
  findRights: (page: Page) => BrowserAppRights | undefined,
): void {
  session.handlePermissions(({ page, permission }) => {
    const capability = ownValue(CAPABILITY_OF_PERMISSION, permission);
    const { capabilities, isAllowed } = findRights(page) ?? {};
    const isDeclared = Array.isArray(capabilities) && capabilities.includes(capability);
    if (capability && isDeclared && isAllowed?.(capability)) return true;
    console.warn(
      `[partition-permissions] denied "${permission}" — declare in manifest.capabilities to allow`,
    );
    return false;
  });
}
