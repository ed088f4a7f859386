import { BridgeError } from '../../contracts/app-bridge/errors.ts';
import { checkOrPromptWcvPermission } from '../app-access/consent.ts';
import { getAppPermissions } from '../app-access/permission-store.ts';
import { isUnattended } from '../app-access/unattended.ts';
import { findDialogWindow } from '../app-views/dialog-window.ts';
import type { BridgeCall } from './family.ts';

/** Throws unless the user allows it. While a tool operates the app, only a stored decision counts. */
export async function requireConsent(
  { appId, frame }: Pick<BridgeCall, 'appId' | 'frame'>,
  capability: string,
): Promise<void> {
  const isAllowed = isUnattended(appId)
    ? getAppPermissions().isAllowed(appId, capability, false)
    : await checkOrPromptWcvPermission(findDialogWindow(appId), appId, capability, frame);
  if (!isAllowed) {
    throw new BridgeError('PERMISSION_DENIED', `The user has not allowed ${capability}`);
  }
}
