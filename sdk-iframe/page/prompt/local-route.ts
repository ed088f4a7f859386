// Settles the clear cases by keywords, so that only an ambiguous message costs a model call.
import {
  bugfixIntentGuard,
  mayOnlyAsk,
  userAskedToChooseBeforeActing,
} from '../../../contracts/authoring/request-text.ts';
import { t } from '../texts/catalog.ts';

export type Intent = 'chat_only' | 'clarify' | 'create_app' | 'edit_app' | 'ask_choice';

const greeting =
  /^(你好|您好|嗨|哈喽|hello|hi|hey|在吗|在不在|早|早上好|晚上好|下午好)[啊呀吗呢喂!！。.?？]*$/;
const thanks = /^(谢谢|感谢|辛苦了|好的谢谢|ok谢谢|thx|thanks)[啊呀啦!！。.?？]*$/;
const acknowledgement = /^(好的|好|ok|嗯|嗯嗯|收到|明白|知道了|可以了)[啊呀啦!！。.?？]*$/;
const helpQuestion =
  /^(你是谁|你能做什么|你可以做什么|怎么用|如何使用|help|帮助)[啊呀吗呢!！。.?？]*$/;

const question = /[?？]|什么|怎么|如何|为何|是不是|是否|能不能|可不可以|在哪|哪里/;
const advice = /[?？]|建议|讨论|聊聊|方案|思路|要不要|应该/;
const createVerb = /创建|新建|做一个|做个|生成|开发|设计/;
const createObject = /应用|app|工具|页面/;
const createLead = /帮我|请|直接|现在|马上|开始|给我/;
const editLead = /把|帮我|请|直接|给我|将|让/;
const editVerb = /改|调整|换|删除|去掉|加|优化|美化|修复|变成|设置|设定/;
const editPhrase = /改成|换成|调成|删掉|去掉|加一个|加上|添加|修复|修一下|改一下|改改|改正/;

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
  if (mayOnlyAsk(prompt)) return undefined;
  if (occurInOrder(text, createVerb, createObject)) {
    const isCommand =
      text.search(createVerb) === 0 || occurInOrder(text, createLead, createVerb, createObject);
    if (!question.test(text) || (isCommand && !advice.test(text))) return 'create_app';
  }
  return occurInOrder(text, editLead, editVerb) || editPhrase.test(text) ? 'edit_app' : undefined;
}

function occurInOrder(text: string, first?: RegExp, ...later: RegExp[]): boolean {
  if (!first) return true;
  const match = first.exec(text);
  return match !== null && occurInOrder(text.slice(match.index + match[0].length), ...later);
}
