// Words what a self-test has found. The user reads it, and so does the model that repairs the app.
import { describeMiss, type JourneyResult } from '../journeys/result.ts';
import { createTranslator, defineTexts, type Locale } from '../texts/translator.ts';
import type { Finding } from './report.ts';

const finding = defineTexts({
  hung: {
    en: 'The page did not respond in time. It may be in an endless loop, or the computer was busy',
    zh: '页面没有及时响应，可能陷入了死循环，也可能是电脑当时太忙',
  },
  thrown: { en: 'The page threw an error: {subject}', zh: '页面抛出了错误：{subject}' },
  sql: {
    en: 'The database refused a statement: {subject}',
    zh: '数据库拒绝了一条语句：{subject}',
  },
  'missing-column': {
    en: 'The table that the user already has lacks the new column {subject}: CREATE TABLE IF NOT EXISTS never changes an existing table, so add the column with ALTER TABLE',
    zh: '用户已有的表里没有新的列 {subject}：CREATE TABLE IF NOT EXISTS 不会修改已有的表，请用 ALTER TABLE 添加这一列',
  },
  'dead-button': {
    en: 'Nothing happens on a click on “{subject}”: no script listens to it',
    zh: '点击「{subject}」没有任何反应：没有脚本监听它',
  },
  reloads: {
    en: '“{subject}” reloads the page, so nothing that was entered arrives: the form needs event.preventDefault()',
    zh: '「{subject}」会重新加载页面，输入的内容因此丢失：表单需要 event.preventDefault()',
  },
  covered: {
    en: 'Nothing on the page can be clicked: {subject} covers all of it',
    zh: '页面上什么都点不了：{subject} 盖住了所有控件',
  },
  'missing-value': {
    en: 'The page shows “{subject}”, where a value seems to be missing',
    zh: '页面显示「{subject}」，其中似乎缺少一个值',
  },
  'scrolls-sideways': {
    en: 'At a width of 360 px the page scrolls sideways, because {subject} is too wide',
    zh: '页面宽 360 像素时会横向滚动，因为 {subject} 太宽',
  },
  untried: {
    en: 'No journey uses “{subject}”, which this change has added. Add one that shows what it does',
    zh: '没有流程用到这次新增的「{subject}」，请补上一个能看出它作用的流程',
  },
} satisfies Record<Finding['kind'], { en: string; zh: string }>);

const report = defineTexts({
  step: { en: '{symptom}. This was after: {action}', zh: '{symptom}。之前的操作：{action}' },
  page: {
    en: '{symptom}. The page then showed: “{text}”',
    zh: '{symptom}。页面当时显示：「{text}」',
  },
  errors: { en: '{miss}. Errors on the way: {errors}', zh: '{miss}。途中的错误：{errors}' },
  noJourneys: {
    en: 'The app has no journeys.json, so nothing has tried what it is for. Write it as the guide to apps says',
    zh: '应用没有 journeys.json，所以没有测试过它的主要用途。请按应用指南写一个',
  },
  badJourneys: {
    en: 'journeys.json could not be played: {error}',
    zh: 'journeys.json 无法执行：{error}',
  },
  question: {
    en: 'The desktop has used the app, and cannot tell whether this is right. You wrote the app, so compare it with the user’s request:',
    zh: '桌面端试用了应用，但无法判断下面这些是否正确。应用是你写的，请对照用户的请求来判断：',
  },
  answer: {
    en: 'Where the app is wrong, correct the app. Where a journey is wrong, correct it in journeys.json. Leave alone what is meant like this: if that is all of it, change no file and say so in one sentence. That settles it.',
    zh: '应用有错就改应用；流程写错了就改 journeys.json；本来就应该这样的地方保持不变。如果全都是有意为之，不要修改任何文件，用一句话说明即可，问题到此为止。',
  },
});

const translatorFor = (locale: Locale) => createTranslator({ report }, () => locale);
const MAX_PAGE_TEXT = 200;

/** The symptom, and the place in the app's files if it is known. `withStep` adds how it came about. */
export function describeFinding(
  { kind, subject, place, step }: Finding,
  locale: Locale,
  withStep = false,
): string {
  const t = translatorFor(locale);
  const found = finding[kind][locale].replace('{subject}', () => subject);
  const symptom = place ? `${found} (${place})` : found;
  if (!withStep || !step) return symptom;
  const withAction = t('report.step', { symptom, action: step.action });
  const text = step.text.replace(/\s+/g, ' ').trim().slice(0, MAX_PAGE_TEXT);
  return text ? t('report.page', { symptom: withAction, text }) : withAction;
}

/** For the app's author, who has the last word. An empty text if nothing is open. */
export function buildQuestion(points: readonly string[], locale: Locale): string {
  if (points.length === 0) return '';
  const t = translatorFor(locale);
  return [t('report.question'), ...points.map((one) => `- ${one}`), t('report.answer')].join('\n');
}

/** An empty text if nothing was missed. */
export function describeJourney(result: JourneyResult, locale: Locale): string {
  const miss = describeMiss(result, locale);
  const errors = result.errors.join('; ');
  return miss && errors ? translatorFor(locale)('report.errors', { miss, errors }) : miss;
}

export function describeJourneysError(error: string, locale: Locale): string {
  const t = translatorFor(locale);
  return error ? t('report.badJourneys', { error }) : t('report.noJourneys');
}
