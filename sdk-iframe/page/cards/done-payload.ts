// What a done card says when the page has only the conversation to go by.
import { isText } from '../../../contracts/records.ts';
import { cardsOf, userTexts } from '../items.ts';
import { editsExistingApp, getState } from '../state.ts';
import { getLocale, t } from '../texts/catalog.ts';
import { doneFeedbacks } from '../transcript/cards/handoff-cards.tsx';
import type { Fields } from '../transcript/store/messages.ts';

const maxTitleLength = 18;
const placeholderTitle = /^(APP-[a-z\d]+|app\.local\..*|新应用)$/i;
const namedRequest =
  /(?:做|创建|生成|开发|设计|帮我做|我要|想做)?(?:一个|一款|一套)?([^\s，。,.!！?？、]{2,10})/;

const knownKinds = [
  {
    words: /番茄钟|专注|计时/,
    name: '番茄钟',
    firstStep: '开始',
    features: ['番茄钟主页面', '开始暂停重置', '今日完成统计'],
  },
  {
    words: /记账|账单|收支/,
    name: '记账',
    firstStep: '新增一笔',
    features: ['记账主页面', '分类统计', '本机保存'],
  },
  {
    words: /算数|计算/,
    name: '计算器',
    firstStep: '输入数字',
    features: ['计算主页面', '基础运算', '清空重算'],
  },
];

const kindOf = (text: string) => knownKinds.find(({ words }) => words.test(text));
const looksLikeFeedback = (text: string) => doneFeedbacks().some((one) => text.includes(one));

/** Empty for an id, a placeholder or a feedback chip. */
export function normalizeAppTitle(value: unknown): string {
  const title = (isText(value) ? value.trim() : '').replace(/^(未完成|unfinished)\s*[：:]\s*/i, '');
  const isUnusable = placeholderTitle.test(title) || looksLikeFeedback(title);
  return isUnusable ? '' : title.slice(0, maxTitleLength);
}

export function inferAppName(request: string): string {
  if (looksLikeFeedback(request)) return t('chat.thisApp');
  return kindOf(request)?.name ?? namedRequest.exec(request.trim())?.[1] ?? t('chat.newApp');
}

export function inferDoneCardPayload(): Fields {
  const requests = userTexts();
  const appName =
    normalizeAppTitle(
      cardsOf('done').findLast(({ payload }) => payload.appName)?.payload.appName,
    ) ||
    normalizeAppTitle(getState().config.appName) ||
    inferAppName(requests[0] ?? '');
  const anyKind = {
    firstStep: t('cards.doneFirstStep'),
    features: [t('cards.doneMainPage'), t('cards.doneMainActions'), t('cards.doneSavedHere')],
  };
  // The known kinds are told by Chinese words, and described in Chinese.
  const kind = getLocale() === 'zh' && kindOf(`${appName} ${requests.at(-1) ?? ''}`);
  const { firstStep, features } = kind || anyKind;
  return {
    appName,
    firstStep,
    readyText: t(editsExistingApp() ? 'cards.doneTitle' : 'cards.statusDone'),
    tip: t('cards.doneTip'),
    features,
    followups: doneFeedbacks(),
  };
}
