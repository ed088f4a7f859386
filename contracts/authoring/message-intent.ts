// What the words of a message say about its purpose. Only a model understands a message: these patterns
// settle what must never depend on one, and stand in for a model that gives no usable answer.
import type { Locale } from '../texts/translator.ts';
import type { RouteIntentResult } from './run-request.ts';

const wholeInEnglish =
  /\b(?:please|just|but|and|yet|now|for|at all|you|need|to|make|do|any\w*|every\w*|it|this|that|the|my|in|of|app|code|program|page|bug)\b|\s/gi;

/** How a language forbids a change. */
const prohibitions = [
  {
    negation: /(?:先|暂时)?不(?:要|用|需要|必)|先不|暂时不|别|勿|不(?=改|修|更改|调整|动代码)/g,
    change: /修改|更改|改动|改变|变动|修复|修正|调整|改|修|动|碰/g,
    /** Words that limit it to no part of the app. If none is left, nothing may be changed at all. */
    whole:
      /应用|程序|代码|页面|东西|地方|内容|文件|任何|一切|现在|现有|直接|马上|急着|擅自|暂时|帮我|给我|一下|bug|[请你先它这那个些里面中的对做进行了啊哦吧呢就也还再正好掉\s]/g,
  },
  {
    negation: /\b(?:don['’]?t|do not|not|no|never|without)\b/gi,
    change: /\b(?:chang|touch|edit|modify|alter|fix|repair)\w*/gi,
    whole: wholeInEnglish,
  },
  {
    negation: /\bleave\b/gi,
    change: /\bas (?:it |they )?(?:is|are)\b|\balone\b|\bunchanged\b/gi,
    whole: wholeInEnglish,
  },
];

/** The user wants an answer, whatever else the clause says. */
const onlyAsks =
  /^(?:请|你|先|我)*只(?:是)?想?(?:问|了解|告诉我|分析|诊断|排查|定位|看一下|看看)|先给方案|给方案不改|^(?:please )?(?:just|only) (?:tell|explain|say|look|check|diagnose)\b|^i (?:just|only) want(?:ed)? to (?:know|ask)\b/i;

const clausesOf = (text: string): string[] =>
  text
    .split(/[，,。.；;！!？?：:\n]|(?=\b(?:without|but|and)\b)/i)
    .flatMap((clause) => clause.trim() || []);

function readProhibition(clause: string): 'all' | 'part' | undefined {
  for (const { negation, change, whole } of prohibitions) {
    if (clause.search(negation) < 0 || clause.search(change) < 0) continue;
    const rest = [negation, change, whole].reduce((text, words) => text.replace(words, ''), clause);
    return rest ? 'part' : 'all';
  }
  return undefined;
}

/** Leaves out what is not to be changed, and what is only asked. */
const ordersIn = (text: string): string[] =>
  clausesOf(text).filter((clause) => !readProhibition(clause) && !onlyAsks.test(clause));

const fixWords =
  /修复|修一下|修好|修掉|改一下|改改|改正|帮我改|给我改|处理一下|解决一下|解决掉|搞定|[修改]\s*bug|\bfix\b/i;
const malfunctionWords =
  /报错|出错|错误|失败|异常|崩溃|闪退|卡住|白屏|没反应|不生效|打不开|不了|不能用|有问题|\b(?:bug|error|crash(?:es|ed)?|broken)\b/i;

const diagnosisReply = {
  en: 'I will only look for the cause and change nothing. To have it fixed, say “fix it”.',
  zh: '好，我先只诊断、不动代码。要我直接动手改，说一声“直接修复”就行。',
};

/** The two cases that never depend on a model: "don't touch the code", and "fix it". */
export function bugfixIntentGuard(
  text: string,
  existingApp: boolean,
  locale: Locale = 'zh',
): RouteIntentResult | undefined {
  const clauses = clausesOf(text);
  const forbidsChanges =
    clauses.some((clause) => readProhibition(clause) === 'all') ||
    (clauses.some((clause) => onlyAsks.test(clause)) && !ordersChange(text));
  if (forbidsChanges && (existingApp || fixWords.test(text) || malfunctionWords.test(text))) {
    return { intent: 'chat_only', confidence: 0.85, reply: diagnosisReply[locale] };
  }
  return existingApp && fixWords.test(ordersIn(text).join('，'))
    ? { intent: 'edit_app', confidence: 0.9, reply: '' }
    : undefined;
}

const change =
  /(?:把|帮我|请|直接|给我|将|让).{0,60}(?:改|调整|换|删除|去掉|加|优化|美化|修复|变成|设置|设定)|改成|换成|调成|删掉|去掉|加一个|加上|添加|修复|修一下|改一下|改改|改正/;
/** Only as a command at the start of a clause, since most of these words also occur in questions. */
const englishChange =
  /^(?:(?:please|now|also|(?:can|could) you),? )*(?:add|change|make|remove|delete|replace|rename|move|set|update|adjust|improve|hide)\b/i;

export function ordersChange(text: string): boolean {
  const orders = ordersIn(text);
  return (
    change.test(orders.join('，').replace(/\s+/g, '')) ||
    orders.some((clause) => englishChange.test(clause))
  );
}

const make = '(?:创建|新建|做一个|做个|生成|开发|设计)';
const object = '(?:应用|app|工具|页面)';
const creation = new RegExp(`${make}.*${object}`);
const directCreation = new RegExp(
  `^${make}.*${object}|(?:帮我|请|直接|现在|马上|开始|给我).*${make}.*${object}`,
);

/** "direct" if the user tells us to do it: "帮我做一个…应用". Expects text without blanks, in lower case. */
export function readCreation(text: string): 'direct' | 'mentioned' | undefined {
  if (directCreation.test(text)) return 'direct';
  return creation.test(text) ? 'mentioned' : undefined;
}

const question = /什么|怎么|如何|为何|是不是|是否|在哪|哪里|干嘛|啥|作用|用来/;
/** "When I tick one off, it should go" is none. */
const englishQuestion = /^(?:what|why|how|where|when|who|which|is|are|does|do|did)\b.*\?/is;
const isChinese = (text: string) =>
  /\p{Script=Han}/u.test(text) && !/[\p{Script=Hiragana}\p{Script=Katakana}]/u.test(text);

/** Leaves out requests that are questions only in form: "Can you put the newest first?" */
export const asksQuestion = (text: string): boolean =>
  question.test(text) ||
  englishQuestion.test(text) ||
  (/[?？]/.test(text) && isChinese(text) && !/能不能|可不可以|能否|可否/.test(text));

export const asksAdvice = (text: string): boolean =>
  /[?？]|建议|讨论|聊聊|方案|思路|要不要|应该/.test(text);
