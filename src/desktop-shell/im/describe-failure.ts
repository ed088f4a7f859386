import { messageOf } from '../../../contracts/message-of.ts';
import { t } from '../../store/translate.ts';

/** Node's words for a request that found no connection mean nothing to users. */
export function describeFailure(error: unknown): string {
  const message = messageOf(error);
  return /\bfetch failed$/.test(message) ? t('im.unreachable') : message;
}
