import { isRecord, isText } from './records.ts';

/** The languages of texts in app contracts. The shell's "zh" counts as "zh-CN", any other as "en". */
export type SupportedLocale = 'en' | 'zh-CN';

/**
 * The text of a plain or localized value: that of the locale, else the English one, else the first
 * there is, else an empty text.
 */
export function resolveLocalizedString(value: unknown, locale: SupportedLocale): string {
  if (typeof value === 'string') return value;
  if (!isRecord(value)) return '';
  return [value[locale], value.en, ...Object.values(value)].find(isText) ?? '';
}
