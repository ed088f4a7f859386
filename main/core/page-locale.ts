// The language of the shell page, for texts that the main process shows itself.
import type { DesktopWindow } from '@kivostrell/desktop-runtime/interface';
import type { Locale } from '../../contracts/texts/translator.ts';
import { getMainWindow } from './main-window.ts';

/** The user's stored choice wins over the browser's languages. */
export function chooseLocale(stored: unknown, languages: readonly unknown[]): Locale {
  if (stored === 'zh' || stored === 'en') return stored;
  return languages.some((language) => /^zh([-_]|$)/i.test(String(language))) ? 'zh' : 'en';
}

/** For dialogs over the main window. */
export async function readMainWindowLocale(): Promise<Locale> {
  const window = getMainWindow();
  return window ? readPageLocale(window) : 'en';
}

export const inMainWindowLocale = async (text: Record<Locale, string>): Promise<string> =>
  text[await readMainWindowLocale()];

export async function readPageLocale(window: DesktopWindow): Promise<Locale> {
  try {
    const [stored, languages] = await window.page.run<[string | null, string[]]>(
      `[localStorage.getItem('kivostrell-locale'), [...(navigator.languages ?? []), navigator.language]]`,
    );
    return chooseLocale(stored, languages);
  } catch {
    return 'en';
  }
}
