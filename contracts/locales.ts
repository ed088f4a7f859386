import { isRecord, isText } from './records.ts';
import type { Locale } from './texts/translator.ts';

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

/**
 * A version 2 manifest holds a plain text, and its translations in a field of their own. The text may be in any
 * language, and stands for all that have no translation.
 */
export function withTranslations(text: unknown, translations: unknown): unknown {
  if (isRecord(text) || !isRecord(translations)) return text;
  return { en: text, 'zh-CN': text, ...translations };
}

/** The name that a manifest gives its app, or an empty text. */
export function localizedNameOf(
  manifest: { name?: unknown; localized_name?: unknown } | undefined,
  locale: SupportedLocale,
): string {
  const name = withTranslations(manifest?.name, manifest?.localized_name);
  return resolveLocalizedString(name, locale);
}

/** Apps and the engine know the desktop's languages by these names. */
export const toEngineLocale = (locale: Locale): SupportedLocale =>
  locale === 'zh' ? 'zh-CN' : 'en';
