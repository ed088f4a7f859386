import { isRecord, isText } from './records.ts';

/** The languages of texts in app contracts. The shell's "zh" counts as "zh-CN", any other as "en". */
export type SupportedLocale = 'en' | 'zh-CN';

/**
 * Resolves a plain or localized value. Falls back to English, then to the first available language,
 * then to an empty string.
 */
export function resolveLocalizedString(value: unknown, locale: SupportedLocale): string {
  if (typeof value === 'string') return value;
  if (!isRecord(value)) return '';
  return [value[locale], value.en, ...Object.values(value)].find(isText) ?? '';
}
