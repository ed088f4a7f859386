// Settles the clear cases by keywords, so that only an ambiguous message costs a model call.
import {
  asksAdvice,
  asksQuestion,
  bugfixIntentGuard,
  ordersChange,
  readCreation,
} from '../../../contracts/authoring/message-intent.ts';
import { userAskedToChooseBeforeActing } from '../../../contracts/authoring/request-text.ts';
import { t } from '../texts/catalog.ts';

export const INTENTS = [
  'chat_only',
  'clarify',
  'create_app',
  'confirm_create',
  'edit_app',
  'ask_choice',
] as const;
export type Intent = (typeof INTENTS)[number];

const greeting =
  /^(你好|您好|嗨|哈喽|hello|hi|hey|在吗|在不在|早|早上好|晚上好|下午好)[啊呀吗呢喂!！。.?？]*$/;
const thanks = /^(谢谢|感谢|辛苦了|好的谢谢|ok谢谢|thx|thanks)[啊呀啦!！。.?？]*$/;
const acknowledgement = /^(好的|好|ok|嗯|嗯嗯|收到|明白|知道了|可以了)[啊呀啦!！。.?？]*$/;
const helpQuestion =
  /^(你是谁|你能做什么|你可以做什么|怎么用|如何使用|help|帮助)[啊呀吗呢!！。.?？]*$/;

const compact = (prompt: string) => prompt.replace(/\s+/g, '').toLowerCase();

/** The canned reply to a greeting, thanks or a call for help; undefined for any other message. */
export function localChatOnlyReply(prompt: string): string | undefined {
  const text = compact(prompt);
  if (thanks.test(text)) return t('chat.replyThanks');
  if (helpQuestion.test(text)) return t('chat.replyHelp');
  const isSmallTalk = !text || greeting.test(text) || acknowledgement.test(text);
  return isSmallTalk ? t('chat.replyGreeting') : undefined;
}

export const isAcknowledgement = (prompt: string) => acknowledgement.test(compact(prompt));

const asksForChoices = (prompt: string): boolean =>
  userAskedToChooseBeforeActing(prompt) || /我[选挑]/.test(compact(prompt).slice(0, 240));

/** Tells the agent to offer options and wait, if the user asked for that. */
export const withChoiceConstraint = (prompt: string): string =>
  asksForChoices(prompt) ? t('prompts.waitForChoice', { prompt }) : prompt;

/** Undefined if only a model can tell. */
export function classifyLocalPromptRoute(prompt: string, existingApp: boolean): Intent | undefined {
  const text = compact(prompt);
  if (localChatOnlyReply(prompt)) return 'chat_only';
  if (asksForChoices(prompt)) return 'ask_choice';
  const guarded = existingApp ? bugfixIntentGuard(prompt, true) : undefined;
  if (guarded) return guarded.intent;
  const creation = readCreation(text);
  if (creation && (!asksQuestion(text) || (creation === 'direct' && !asksAdvice(text)))) {
    return 'create_app';
  }
  return ordersChange(prompt) ? 'edit_app' : undefined;
}
