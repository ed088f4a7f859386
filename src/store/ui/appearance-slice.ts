// Theme and language, and whatever else every page follows.
import type { StateCreator } from 'zustand';
import {
  DEFAULT_PREFERENCES,
  PREFERENCES,
  type Preferences,
  preferencesIn,
} from '../../../contracts/preferences.ts';
import { chooseLocale } from '../../../contracts/texts/choose-locale.ts';
import type { Locale } from '../../../contracts/texts/translator.ts';
import {
  type DesktopTheme,
  resolveTheme,
  type ShellTheme,
  type ThemeMode,
} from '../../../contracts/theme/shell/index.ts';
import { readPreference, writePreference } from './preferences.ts';

export interface AppearanceSlice extends Preferences {
  theme: DesktopTheme;
  shellThemeExperimental: boolean;

  setPreference<Name extends keyof Preferences>(name: Name, value: Preferences[Name]): void;
  /** Takes over those in the record without storing them, for a page that the shell frames. */
  followPreferences(source: object): void;
  setTheme(mode: ThemeMode): void;
  setShellTheme(shell: ShellTheme): void;
  setShellThemeExperimental(on: boolean): void;
  setLocale(locale: Locale): void;
}

export const createAppearanceSlice: StateCreator<AppearanceSlice> = (set, get) => ({
  ...withTheme(loadPreferences()),

  setPreference(name, value) {
    writePreference(PREFERENCES[name].key, value);
    get().followPreferences({ [name]: value });
  },
  followPreferences: (source) =>
    set((state) => withTheme({ ...preferencesIn(state), ...preferencesIn(source) })),
  setTheme: (mode) => get().setPreference('themeMode', mode),
  setShellTheme: (shell) => get().setPreference('shellTheme', shell),
  setShellThemeExperimental(on) {
    get().setShellTheme(on ? 'shadcn' : 'default');
    if (!on) writePreference(PREFERENCES.shellTheme.key, '');
  },
  setLocale: (locale) => get().setPreference('locale', locale),
});

const withTheme = (preferences: Preferences) => ({
  ...preferences,
  theme: resolveTheme(preferences.shellTheme, preferences.themeMode),
  shellThemeExperimental: preferences.shellTheme === 'shadcn',
});

function loadPreferences(): Preferences {
  const stored = Object.entries(PREFERENCES).map(([name, { key }]) => [name, readPreference(key)]);
  return {
    ...DEFAULT_PREFERENCES,
    ...preferencesIn(Object.fromEntries(stored)),
    locale: loadLocale(),
    shellTheme: loadShellTheme(),
  };
}

function loadLocale(): Locale {
  const { key } = PREFERENCES.locale;
  const stored = readPreference(key);
  const { languages = [], language } = globalThis.navigator ?? {};
  const known = [...languages, language].filter(Boolean);
  const locale = chooseLocale(stored, known);
  if (locale !== stored && known.length > 0) writePreference(key, locale);
  return locale;
}

function loadShellTheme(): ShellTheme {
  const { key } = PREFERENCES.shellTheme;
  const themeNamed = (name: string | null) => preferencesIn({ shellTheme: name }).shellTheme;
  const requested = themeNamed(new URLSearchParams(globalThis.location?.search).get('shell_theme'));
  if (requested && requested !== 'default') return requested;
  const stored = themeNamed(readPreference(key)) ?? 'default';
  if (stored !== 'midnight') return stored;
  // This theme lasts for one session only.
  writePreference(key, null);
  return 'default';
}
