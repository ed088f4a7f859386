import { isTrialChannelLive } from '../../../official-channel/official-route.ts';
import { t } from '../../../store/translate.ts';
import { genericFriendly, matchKnownError } from './known-errors.ts';

export interface ErrorData {
  error: string;
  code?: string;
  recoverable?: boolean;
  recoveryHint?: string;
}

/** An error in the user's words: what went wrong, and what to do now. */
export function explainError({ error, code, recoverable = false, recoveryHint }: ErrorData) {
  // The official channel has no key to check.
  const needsLogin = code === 'authentication_error' && isTrialChannelLive();
  const friendly = matchKnownError(error, code) ?? genericFriendly(recoverable);
  return {
    needsLogin,
    title: t(needsLogin ? 'official.loginNeeded' : friendly.title),
    hint: needsLogin ? t('official.expired') : recoveryHint || t(friendly.hint),
  };
}
