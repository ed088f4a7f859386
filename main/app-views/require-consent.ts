import { BridgeError } from '../../contracts/app-bridge/errors.ts';
import { POP_UP_REFUSAL } from '../../contracts/review/trial-errors.ts';
import { findAnswer } from '../app-access/answers.ts';
import { checkOrPromptWcvPermission } from '../app-access/consent.ts';
import { isUnattended } from '../app-access/unattended.ts';
import type { Caller } from '../ipc/registry.ts';
import { findDialogWindow } from './dialog-window.ts';

/**
 * Throws unless the user agrees, or has agreed before. The question closes with the page that caused it,
 * and is not asked while a tool operates the app.
 */
export async function requireConsent(
  { appId, frame }: { appId: string; frame?: Caller },
  capability: string,
): Promise<void> {
  const answer = findAnswer(appId, capability);
  if (answer === undefined && isUnattended(appId)) {
    throw new BridgeError('PERMISSION_DENIED', POP_UP_REFUSAL);
  }
  const isAllowed =
    answer ?? (await checkOrPromptWcvPermission(findDialogWindow(appId), appId, capability, frame));
  if (!isAllowed) {
    throw new BridgeError('PERMISSION_DENIED', `The user has not allowed ${capability}`);
  }
}
