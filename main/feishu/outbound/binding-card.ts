// The card with which a chat agrees to an app's pushes, and the click on it.
import type { BindingKey } from '@kivostrell/kivoagent/types';
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { isText, recordOf } from '../../../contracts/records.ts';
import type { ImTranslator } from '../../im/texts.ts';

interface ParsedBindingAction {
  nonce: string;
  operatorOpenId: string;
  chatId: string;
}

const BINDING_CONFIRM_ACTION = 'kivostrell.push-binding.confirm';
const MAX_NAME_LENGTH = 60;

export function buildBindingConfirmationCard(
  key: BindingKey,
  nonce: string,
  t: ImTranslator,
  appName = '',
) {
  // The app chooses its name, which must not add links or mentions to the card.
  const name =
    appName
      .replace(/[*<>[\]\s]+/g, ' ')
      .trim()
      .slice(0, MAX_NAME_LENGTH) || t('im.anApp');
  const content = t('im.bindQuestion', { name });
  const { appId, platformUserId, chatId } = key;
  const button = {
    tag: 'button',
    text: { tag: 'plain_text', content: t('im.bindConfirm') },
    type: 'primary',
    value: { action: BINDING_CONFIRM_ACTION, nonce, appId, platformUserId, chatId },
  };
  return {
    config: { wide_screen_mode: true, update_multi: true },
    elements: [
      { tag: 'div', text: { tag: 'lark_md', content } },
      { tag: 'hr' },
      { tag: 'action', actions: [button] },
    ],
  };
}

/** Who clicked, and where, comes from the platform's envelope and never from the button's value. */
export function parseBindingCardAction(event: unknown): ParsedBindingAction | null {
  const { action, operator, open_chat_id, context } = recordOf(event);
  const given = recordOf(action).value;
  const { action: marker, nonce } = recordOf(typeof given === 'string' ? parseJson(given) : given);
  const operatorOpenId = recordOf(operator).open_id;
  const chatId = open_chat_id || recordOf(context).open_chat_id;
  if (marker !== BINDING_CONFIRM_ACTION || !isText(nonce)) return null;
  return isText(operatorOpenId) && isText(chatId) ? { nonce, operatorOpenId, chatId } : null;
}
