// Classifies a message by its words, for when the model gives no usable answer.
import {
  asksAdvice,
  asksQuestion,
  bugfixIntentGuard,
  ordersChange,
  readCreation,
} from '../../contracts/authoring/message-intent.ts';
import { foldWhitespace } from '../../contracts/authoring/request-text.ts';
import type { RouteIntentResult, TranscriptTurn } from '../../contracts/authoring/run-request.ts';
import type { Locale } from '../../contracts/texts/translator.ts';

const ROUTE_INTENT_USER_TEXT_MAX_CHARS = 1200;

const appWords = /(?:kivo(?:strell)?|quarn)(?:app|应用|小程序)/g;

const negated =
  /(?:不要|别|不用|不需要|先不|暂时不|not|don't).{0,60}(?:创建|新建|做|生成|开发|build|create|make|generate|develop)/;
const appIdea =
  /(?:应用|app|工具|页面|小程序).{0,60}(?:建议|方案|思路|设计|模拟|功能)|做一个.{0,60}(?:应用|app|工具|页面)/;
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
  const plain = normalizeRouteIntentUserText(prompt);
  const guarded = bugfixIntentGuard(plain, existingApp, locale);
  if (guarded) return guarded;

  const text = compactForm(prompt);
  const creation = readCreation(text);
  const isQuestion = asksQuestion(plain);
  if (hasExplicitKivoAppTarget(text) && !negated.test(text) && !asksAdvice(text)) {
    if (creation) return result('create_app', creation === 'direct' ? 0.82 : 0.78);
    if (hasKivoAppTargetDescription(text) && !isQuestion) return result('create_app', 0.76);
  }
  const history = transcript.map((turn) => compactForm(turn.text)).join('');
  const confirmsIdea = confirmsCreate.test(text) && appIdea.test(history);
  const isCreation = creation !== undefined && !isQuestion && !asksAdvice(text);
  if ((!existingApp || negated.test(text)) && (confirmsIdea || isCreation)) {
    return result('clarify', 0.66, replies.create[locale]);
  }
  if (ordersChange(plain)) return result('edit_app', isQuestion ? 0.72 : 0.78);
  if (isQuestion) return result('chat_only', 0.7, replies.question[locale]);
  // The agent understands any language, and may also just answer.
  return existingApp ? result('edit_app', 0.6) : result('clarify', 0.45);
}

function result(intent: RouteIntentResult['intent'], confidence: number, reply = '') {
  return { intent, confidence, reply };
}
