// The language of the shell page, for texts that the main process shows itself.
import type { DesktopWindow } from '@kivostrell/desktop-runtime/interface';
import { LOCALE_STORAGE_KEY } from '../../contracts/shell-storage.ts';
import { chooseLocale } from '../../contracts/texts/choose-locale.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import { getMainWindow } from './main-window.ts';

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
      `[localStorage.getItem('${LOCALE_STORAGE_KEY}'), [...(navigator.languages ?? []), navigator.language]]`,
    );
    return chooseLocale(stored, languages);
  } catch {
    return 'en';
  }
}
