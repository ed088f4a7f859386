// Classifies a message by its words, for when the model gives no usable answer.
import { bugfixIntentGuard, foldWhitespace } from '../../contracts/authoring/request-text.ts';
import type { RouteIntentResult, TranscriptTurn } from '../../contracts/authoring/run-request.ts';
import type { Locale } from '../../contracts/texts/translator.ts';

const ROUTE_INTENT_USER_TEXT_MAX_CHARS = 1200;

const make = '(?:创建|新建|做一个|做个|生成|开发|设计)';
const object = '(?:应用|app|工具|页面)';
const appWords = /(?:kivo(?:strell)?|quarn)(?:app|应用|小程序)/g;

const question =
  /[?？]|什么|怎么|如何|为何|是不是|是否|能不能|可不可以|在哪|哪里|建议|讨论|聊聊|方案|思路|干嘛|啥|作用|用来/;
const advice = /[?？]|建议|讨论|聊聊|方案|思路|要不要|应该/;
const create = new RegExp(`${make}.*${object}`);
const directCreate = new RegExp(`(?:^|(?:帮我|请|直接|现在|马上|开始|给我).*)${make}.*${object}`);
const strongEdit =
  /(?:把|帮我|请|直接|给我|将|让).{0,60}(?:改|调整|换|删除|去掉|加|优化|美化|修复|变成|设置|设定)|改成|换成|调成|删掉|去掉|加一个|加上|添加|修复|修一下|改一下|改改|改正/;
/** Only as a command at the start, since most of these words also occur in questions. */
const englishEdit =
  /^(?:(?:please|now|also|(?:can|could) you),? )*(?:add|change|make|remove|delete|replace|rename|move|set|update|adjust|improve|hide)\b/i;
/** A user who says so wants it to work, even without asking for a repair. */
const complaint =
  /没反应|没有反应|不生效|打不开|不管用|用不了|不能用|不好使|不见了|丢了|算错|显示不出|坏了|\b(?:(?:doesn['’]?t|does not|don['’]?t|won['’]?t|isn['’]?t|not) (?:work|show|save|load|open|appear|respond|do anything)|nothing happens|not working|disappears?|(?:is|are) (?:broken|gone|wrong|missing))/i;
const negated =
  /(?:不要|别|不用|不需要|先不|暂时不|not|don't).{0,60}(?:创建|新建|做|生成|开发|build|create|make|generate|develop)/;
const appIdea = new RegExp(
  `(?:应用|app|工具|页面|小程序).{0,60}(?:建议|方案|思路|设计|模拟|功能)|做一个.*${object}`,
);
const confirmsCreate =
  /^(?:是的|对|嗯|好|可以|开始|那就|就这样|按这个做?|确认|确定)[吧的]?(?:[，,。.!！?？、~]|创建|开始|做|生成|开发|这个|$)|^创建$/;

const replies = {
  create: {
    en: 'Do you want to create a new Kivo app? If so, say “create a kivoapp” and what it should do.',
    zh: '你是想新建一个 Kivo 应用吗？是的话，说“帮我做一个 kivoapp”并写上它要做什么，我就开始。',
  },
  question: {
    en: 'That is a question, so I change nothing. If you want a change, say what it should look like.',
    zh: '这是个问题，我不会直接修改应用。你想让我改的话，直接说要改成什么样。',
  },
};

export const normalizeRouteIntentUserText = (text: string): string =>
  foldWhitespace(text).slice(0, ROUTE_INTENT_USER_TEXT_MAX_CHARS);

const compactForm = (text: string) =>
  normalizeRouteIntentUserText(text).replaceAll(' ', '').toLowerCase();

export const hasExplicitKivoAppTarget = (text: string): boolean =>
  compactForm(text).search(appWords) >= 0;

/** Whether more is left than the app word, filler and punctuation. */
const hasKivoAppTargetDescription = (compact: string) =>
  compact.replace(appWords, '').replace(/帮我|给我|请|一个|[\p{P}\p{S}]/gu, '').length >= 2;

export function fallbackRouteIntent(
  prompt: string,
  transcript: readonly TranscriptTurn[],
  existingApp: boolean,
  locale: Locale,
): RouteIntentResult {
  const guarded = bugfixIntentGuard(normalizeRouteIntentUserText(prompt), existingApp, locale);
  if (guarded) return guarded;

  const text = compactForm(prompt);
  const isQuestion = question.test(text);
  const asksAdvice = advice.test(text);
  if (hasExplicitKivoAppTarget(text) && !negated.test(text) && !asksAdvice) {
    if (create.test(text)) return result('create_app', directCreate.test(text) ? 0.82 : 0.78);
    if (hasKivoAppTargetDescription(text) && !isQuestion) return result('create_app', 0.76);
  }
  const history = transcript.map((turn) => compactForm(turn.text)).join('');
  const confirmsIdea = confirmsCreate.test(text) && appIdea.test(history);
  if (confirmsIdea || (create.test(text) && !isQuestion && !asksAdvice)) {
    return result('clarify', 0.66, replies.create[locale]);
  }
  const isEnglishEdit = existingApp && englishEdit.test(normalizeRouteIntentUserText(prompt));
  if (strongEdit.test(text) || isEnglishEdit) return result('edit_app', isQuestion ? 0.72 : 0.78);
  if (existingApp && !isQuestion && complaint.test(normalizeRouteIntentUserText(prompt))) {
    return result('edit_app', 0.72);
  }
  if (!isQuestion) return result('clarify', 0.45);
  return result('chat_only', 0.7, replies.question[locale]);
}

function result(intent: RouteIntentResult['intent'], confidence: number, reply = '') {
  return { intent, confidence, reply };
}
