import { BridgeError } from '../../contracts/app-bridge/errors.ts';
import { findModelFailure, modelFailureTexts } from '../../contracts/engine/model-failure.ts';
import { inMainWindowLocale } from '../core/page-locale.ts';

/** Apps show the message to their users, so it begins with the cause in the user's words. */
export async function toModelCallError(message: string, code?: string): Promise<BridgeError> {
  const cause = findModelFailure(message, code);
  const explanation = cause ? `${await inMainWindowLocale(modelFailureTexts[cause])} ` : '';
  return new BridgeError('LLM_ERROR', explanation + message);
}
