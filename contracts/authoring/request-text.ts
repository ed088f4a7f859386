// What the wording of a user's message says, as far as the chat page and the server must agree.
import type { Locale } from '../texts/translator.ts';
import type { RouteIntentResult } from './run-request.ts';

/**
 * A clause that forbids any change. Of "别动颜色，把标题变大" and "颜色别改，把标题变大", only a model knows
 * what is asked.
 */
const forbidAnyChange =
  /(?:^|[\s，,。.；;！!？?])(?:请|你|先|暂时)*(?:不要|别|不用|不必|不)(?:帮我|给我)?(?:修改|修复|改动|改|修|动)(?:正|好|掉|一下)?(?:任何)?(?:代码|东西|地方|内容|它|这个|那个)?(?:$|[\s，,。.；;！!？?了啊哦吧呢])/;
/** May ask for no more than an answer, or say what the app is to do: "让图表只分析最近7天". */
const onlyWords = /先给方案|给方案不改|只(?:是想)?(?:问|想了解|告诉我|分析|诊断|排查|定位|看一下)/;
/** "Don't fix it yet" is no request for a fix; the model decides what it is. */
const fixWords =
  /(?<!(?:不要|别|不用|不必|先不)(?:帮我|给我)?)(?:修复|修一下|修好|修掉|改一下|改改|改正|帮我改|给我改|处理一下|解决一下|解决掉|搞定|[修改]\s*bug)|(?<!\b(?:don['’]?t|do not|no need to) )\bfix\b/i;
const malfunctionWords =
  /报错|出错|错误|失败|异常|崩溃|闪退|卡住|白屏|没反应|不生效|打不开|不了|不能用|有问题|\b(?:bug|error|crash(?:es|ed)?|broken)\b/i;

const diagnosisReply = {
  en: 'I will only look for the cause and change nothing. To have it fixed, say “fix it”.',
  zh: '好，我先只诊断、不动代码。要我直接动手改，说一声“直接修复”就行。',
};

export const foldWhitespace = (text: string): string => text.replace(/\s+/g, ' ').trim();

/** For an app's own words between quotation marks in a prompt, which they must not be able to leave. */
export const quotable = (text: string, maxLength = 80): string =>
  foldWhitespace(text)
    .replace(/["“”「」]/g, "'")
    .slice(0, maxLength);

/** The two cases that never depend on a model: "don't touch the code", and "fix it". */
export function bugfixIntentGuard(
  text: string,
  existingApp: boolean,
  locale: Locale = 'zh',
): RouteIntentResult | undefined {
  const asksForFix = fixWords.test(text);
  if (forbidAnyChange.test(text) && (existingApp || asksForFix || malfunctionWords.test(text))) {
    return { intent: 'chat_only', confidence: 0.85, reply: diagnosisReply[locale] };
  }
  return existingApp && asksForFix && !mayOnlyAsk(text)
    ? { intent: 'edit_app', confidence: 0.9, reply: '' }
    : undefined;
}

export const mayOnlyAsk = (text: string): boolean => onlyWords.test(text);

/** The user's own words, without the instruction that the page puts before a request for choices. */
export const stripUserChoiceWaitWrapper = (prompt: string): string =>
  prompt.replace(/【用户选择等待约束】.*?用户原话：/s, '').trim();

export function userAskedToChooseBeforeActing(prompt: string): boolean {
  const text = prompt.replace(/\s+/g, '').slice(0, 240);
  if (/我来选|让我选|给我选|供我选|我自己选/.test(text)) return true;
  if (text.includes('先给') && text.includes('选')) return true;
  return text.includes('给') && /几个|几套|一些/.test(text) && /方案|选项|颜色|配色/.test(text);
}

export const isContinuationOnlyPrompt = (prompt: string): boolean =>
  /^(?:请?(?:继续|接着)(?:做|改|来)?吧?|再试一次|重试|(?:please )?(?:resume|continue|retry|go on|carry on|try again)(?:,? please)?)[\s。.!！]*$/i.test(
    prompt.trim(),
  );
