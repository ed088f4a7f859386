// What the user has chosen for all pages of the desktop. The shell owns and stores the record
// (`src/store/ui/appearance-slice.ts`), and hands the whole of it to the pages in its frames.
import { toEngineLocale } from './locales.ts';
import { isOneOf } from './records.ts';
import { LOCALE_STORAGE_KEY } from './shell-storage.ts';
import { LOCALES } from './texts/translator.ts';
import { generateShellThemeVars, resolveTheme } from './theme/shell/index.ts';

/** The key in the shell's storage, and the values. The first one is the default. */
export const PREFERENCES = {
  locale: { key: LOCALE_STORAGE_KEY, values: LOCALES },
  themeMode: { key: 'kivo-theme-mode', values: ['dark', 'light'] },
  shellTheme: { key: 'kivo-shell-theme', values: ['default', 'planc', 'midnight', 'shadcn'] },
} as const;

type Name = keyof typeof PREFERENCES;
export type Preferences = { [Key in Name]: (typeof PREFERENCES)[Key]['values'][number] };

export const DEFAULT_PREFERENCES = Object.fromEntries(
  Object.entries(PREFERENCES).map(([name, { values }]) => [name, values[0]]),
) as Preferences;

/** Takes them out of a larger record. Whatever has no known value is left out. */
export function preferencesIn(source: Preferences): Preferences;
export function preferencesIn(source: object): Partial<Preferences>;
export function preferencesIn(source: object): Partial<Preferences> {
  const found = Object.entries(PREFERENCES).flatMap(([name, { values }]) => {
    const value = Reflect.get(source, name);
    return isOneOf<string>(values, value) ? [[name, value]] : [];
  });
  return Object.fromEntries(found);
}

/** For the address of a page in a frame, so that its first paint has the right look. */
export function toQuery(source: Preferences): Record<string, string> {
  const { themeMode: theme, ...others } = preferencesIn(source);
  return { theme, ...others };
}

export function readQuery(search: string): Partial<Preferences> {
  const { theme: themeMode, ...others } = Object.fromEntries(new URLSearchParams(search));
  return preferencesIn({ ...others, themeMode });
}

/** Gives this page the look and language. Styles find the other preferences as `data-…` attributes. */
export function applyPreferences(source: Preferences, styleId = 'kivo-theme-vars'): void {
  const theme = resolveTheme(source.shellTheme, source.themeMode);
  const { documentElement: root, head } = document;
  const mode = theme.isDark ? 'dark' : 'light';
  Object.assign(root.dataset, preferencesIn(source), { theme: mode });
  root.lang = toEngineLocale(source.locale);
  const style = document.getElementById(styleId) ?? document.createElement('style');
  style.id = styleId;
  style.textContent = generateShellThemeVars(theme);
  if (!style.isConnected) head.append(style);
}
