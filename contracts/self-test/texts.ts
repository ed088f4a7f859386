// Words what a self-test has found and checked. The user reads it, and so does the model that repairs.
import { defineTexts, type Locale } from '../texts/translator.ts';
import type { Check, Finding, FindingKind } from './report.ts';

const finding = defineTexts({
  hung: {
    en: 'The page stopped responding and may be in an endless loop',
    zh: '页面没有响应，可能陷入了死循环',
  },
  thrown: { en: 'The page threw an error: {subject}', zh: '页面抛出了错误：{subject}' },
  sql: {
    en: 'The database refused a statement: {subject}',
    zh: '数据库拒绝了一条语句：{subject}',
  },
  'dead-button': {
    en: 'Nothing happens on a click on “{subject}”: no script listens to it',
    zh: '点击「{subject}」没有任何反应：没有脚本监听它',
  },
  illegible: {
    en: 'The text “{subject}” cannot be read: it has the colour of its background',
    zh: '文字「{subject}」看不清：它和背景是同一种颜色',
  },
  'scrolls-sideways': {
    en: 'At a width of 360 px the page scrolls sideways, because {subject} is too wide',
    zh: '页面宽 360 像素时会横向滚动，因为 {subject} 太宽',
  },
  reloads: {
    en: '“{subject}” reloads the page, so nothing that was entered arrives: the form needs event.preventDefault()',
    zh: '「{subject}」会重新加载页面，输入的内容因此丢失：表单需要 event.preventDefault()',
  },
  'no-effect': {
    en: '“{subject}” has no effect: nothing on the page changed and nothing was saved',
    zh: '「{subject}」没有作用：页面没有任何变化，也没有保存任何内容',
  },
  stale: {
    en: 'What “{subject}” does appears only after a reload of the page',
    zh: '「{subject}」的结果要重新加载页面后才会显示',
  },
  'not-shown': {
    en: 'A new entry (“{subject}”) appears only after a reload of the page',
    zh: '新条目（「{subject}」）要重新加载页面后才会显示',
  },
  'not-kept': {
    en: 'A new entry (“{subject}”) is gone after a reload of the page: it was not saved, or not loaded',
    zh: '新条目（「{subject}」）在重新加载页面后消失了：没有保存，或者没有读取',
  },
  'second-refused': {
    en: 'The first entry was accepted, but a second one has no effect (“{subject}”)',
    zh: '第一个条目被接受了，但添加第二个时没有反应（「{subject}」）',
  },
  'change-not-kept': {
    en: 'A change of the entry “{subject}” is lost after a reload of the page',
    zh: '对条目「{subject}」的修改在重新加载页面后丢失了',
  },
  'edit-without-effect': {
    en: 'Editing the entry “{subject}” changes nothing',
    zh: '编辑条目「{subject}」没有任何效果',
  },
  'delete-without-effect': {
    en: 'Deleting the entry “{subject}” does not remove it',
    zh: '删除条目「{subject}」后它仍然存在',
  },
  'delete-not-kept': {
    en: 'The deleted entry “{subject}” is back after a reload of the page',
    zh: '已删除的条目「{subject}」在重新加载页面后又出现了',
  },
  'wrong-deleted': {
    en: 'Deleting the entry “{subject}” removes another one',
    zh: '删除条目「{subject}」时删掉的是另一个条目',
  },
  overwritten: {
    en: 'The entry “{subject}” is gone as soon as another one is added',
    zh: '添加另一个条目后，条目「{subject}」就消失了',
  },
  'setting-not-kept': {
    en: 'The setting “{subject}” is saved, but has its old value after a reload of the page',
    zh: '设置「{subject}」已保存，但重新加载页面后又变回原来的值',
  },
  'refuses-all': {
    en: 'The form refuses all numbers, also those that its fields allow: “{subject}”',
    zh: '表单拒绝所有数字，包括输入框允许的数字：「{subject}」',
  },
  vanished: {
    en: 'The entry “{subject}” disappears, although it was not deleted',
    zh: '条目「{subject}」没有被删除，却消失了',
  },
  'never-shown': {
    en: 'A new entry (“{subject}”) is saved, but the page never shows it',
    zh: '新条目（「{subject}」）已保存，但页面从不显示它',
  },
  'never-read': {
    en: 'What the page saves under “{subject}” is never read again, so it is gone after a reload',
    zh: '页面保存在「{subject}」下的内容从不被读取，重新加载后就没有了',
  },
  'unset-member': {
    en: 'The code reads “{subject}” of a record, but nothing in the app ever sets it',
    zh: '代码读取记录的「{subject}」，但应用里没有任何地方设置它',
  },
  'missing-value': {
    en: 'The page shows “{subject}”, where a value is missing',
    zh: '页面显示「{subject}」，其中缺少一个值',
  },
  'joined-numbers': {
    en: 'The page shows {subject}: two numbers were joined as text instead of being added',
    zh: '页面显示 {subject}：两个数字被当作文本拼接，而不是相加',
  },
  'clock-stands': {
    en: 'After “{subject}” the time on the page does not change',
    zh: '点击「{subject}」后，页面上的时间没有变化',
  },
  'nothing-drawn': {
    en: 'Drawing on the canvas leaves nothing on it',
    zh: '在画布上绘制后，什么也没有出现',
  },
  'drawing-not-kept': {
    en: 'The drawing is gone after a reload of the page: it was not saved, or not loaded',
    zh: '重新加载页面后，画好的内容消失了：没有保存，或者没有读取',
  },
} satisfies Record<FindingKind, { en: string; zh: string }>);

const check = defineTexts({
  loaded: { en: 'the page loads', zh: '页面可以加载' },
  used: { en: 'its main action works', zh: '主要操作有效' },
  added: { en: 'an entry can be added', zh: '可以添加条目' },
  kept: { en: 'an entry is still there after a reload', zh: '重新加载后条目还在' },
  changed: { en: 'an entry can be edited', zh: '可以编辑条目' },
  deleted: { en: 'an entry can be deleted', zh: '可以删除条目' },
  drawn: { en: 'one can draw', zh: '可以绘制' },
} satisfies Record<Check, { en: string; zh: string }>);

/** The symptom, and the place in the app's files if it is known. */
export function describeFinding({ kind, subject, place }: Finding, locale: Locale): string {
  const symptom = finding[kind][locale].replace('{subject}', () => subject);
  return place ? `${symptom} (${place})` : symptom;
}

/** The general ones only where nothing more telling was tried. */
export function describeChecks(checks: readonly Check[], locale: Locale): string {
  const telling = checks.filter((one) => one !== 'loaded' && one !== 'used');
  const named = telling.length > 0 ? telling : checks;
  return named.map((one) => check[one][locale]).join(locale === 'zh' ? '、' : ', ');
}
