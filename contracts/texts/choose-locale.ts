import { isOneOf } from '../records.ts';
import { LOCALES, type Locale } from './translator.ts';

/** The user's stored choice wins over the browser's languages. */
export function chooseLocale(stored: unknown, languages: readonly unknown[]): Locale {
  if (isOneOf(LOCALES, stored)) return stored;
  return languages.some((language) => /^zh([-_]|$)/i.test(String(language))) ? 'zh' : 'en';
}
