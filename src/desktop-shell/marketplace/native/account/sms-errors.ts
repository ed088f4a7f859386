import type { ServiceFailure } from '../../../../../contracts/ipc/marketplace.ts';
import { ownValue } from '../../../../../contracts/records.ts';
import type { PlainTextKey, Translate } from '../../../../texts/catalog.ts';

const BY_CODE: Record<string, PlainTextKey> = {
  E_INVALID_PHONE: 'marketAccount.invalidPhone',
  CAPTCHA_FAILED: 'marketAccount.captchaFailed',
  E_USERNAME_REQUIRED: 'marketAccount.usernameRequiredHint',
  E_PHONE_REUSE_NEEDS_VERIFY: 'marketAccount.phoneReuseNeedsVerify',
};

const BY_STATUS: Record<number, PlainTextKey> = {
  401: 'marketAccount.smsCodeInvalid',
  429: 'marketAccount.smsTooMany',
  503: 'marketAccount.smsServiceDown',
};

export function smsErrToMessage({ code = '', status = 0, error }: ServiceFailure, t: Translate) {
  const key = ownValue(BY_CODE, code) ?? BY_STATUS[status];
  return key ? t(key) : error || t('marketAccount.sendFailed');
}
