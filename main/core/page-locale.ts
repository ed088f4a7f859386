// The language of the shell page, for texts that the main process shows itself.
import { LOCALE_STORAGE_KEY } from '../../contracts/shell-storage.ts';
import { chooseLocale } from '../../contracts/texts/choose-locale.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import { getShellStorage } from './shell-storage.ts';

/** The page stores its language when it first loads. */
export const readMainWindowLocale = async (): Promise<Locale> =>
  chooseLocale(getShellStorage().read(LOCALE_STORAGE_KEY), []);

export const inMainWindowLocale = async (text: Record<Locale, string>): Promise<string> =>
  text[await readMainWindowLocale()];
