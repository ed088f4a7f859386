// Theme and language.
import type { StateCreator } from 'zustand';
import { LOCALE_STORAGE_KEY } from '../../../contracts/shell-storage.ts';
import { chooseLocale } from '../../../contracts/texts/choose-locale.ts';
import type { Locale } from '../../../contracts/texts/translator.ts';
import {
  type DesktopTheme,
  resolveTheme,
  type ShellTheme,
  type ThemeMode,
} from '../../../contracts/theme/shell/index.ts';
import { readPreference, writePreference } from './preferences.ts';

export interface AppearanceSlice {
  theme: DesktopTheme;
  themeMode: ThemeMode;
  shellTheme: ShellTheme;
  shellThemeExperimental: boolean;
  locale: Locale;

  setTheme(mode: ThemeMode): void;
  setShellTheme(shell: ShellTheme): void;
  setShellThemeExperimental(on: boolean): void;
  setLocale(locale: Locale): void;
}

const SHELL_THEME_KEY = 'kivo-shell-theme';
const THEME_MODE_KEY = 'kivo-theme-mode';
const VALID_SHELL_THEMES: readonly string[] = ['shadcn', 'planc', 'midnight'];

export const createAppearanceSlice: StateCreator<AppearanceSlice> = (set) => {
  const themeMode = loadThemeMode();
  const shellTheme = loadShellTheme();
  const applyShellTheme = (shell: ShellTheme, stored: string) => {
    writePreference(SHELL_THEME_KEY, stored);
    set((state) => ({
      shellTheme: shell,
      shellThemeExperimental: shell === 'shadcn',
      theme: resolveTheme(shell, state.themeMode),
    }));
  };

  return {
    theme: resolveTheme(shellTheme, themeMode),
    themeMode,
    shellTheme,
    shellThemeExperimental: shellTheme === 'shadcn',
    locale: loadLocale(),

    setTheme(mode) {
      writePreference(THEME_MODE_KEY, mode);
      set((state) => ({ themeMode: mode, theme: resolveTheme(state.shellTheme, mode) }));
    },
    setLocale(next) {
      writePreference(LOCALE_STORAGE_KEY, next);
      set({ locale: next });
    },
    setShellThemeExperimental: (on) =>
      applyShellTheme(on ? 'shadcn' : 'default', on ? 'shadcn' : ''),
    setShellTheme: (shell) => applyShellTheme(shell, shell),
  };
};

function loadLocale(): Locale {
  const stored = readPreference(LOCALE_STORAGE_KEY);
  const { languages = [], language } = globalThis.navigator ?? {};
  const known = [...languages, language].filter(Boolean);
  const locale = chooseLocale(stored, known);
  if (locale !== stored && known.length > 0) writePreference(LOCALE_STORAGE_KEY, locale);
  return locale;
}

function loadShellTheme(): ShellTheme {
  const search = globalThis.location?.search ?? '';
  const requested = new URLSearchParams(search).get('shell_theme') ?? '';
  if (VALID_SHELL_THEMES.includes(requested)) return requested as ShellTheme;
  const stored = readPreference(SHELL_THEME_KEY);
  // This theme lasts for one session only.
  if (stored === 'midnight') writePreference(SHELL_THEME_KEY, null);
  return stored === 'shadcn' || stored === 'planc' ? stored : 'default';
}

function loadThemeMode(): ThemeMode {
  return readPreference(THEME_MODE_KEY) === 'light' ? 'light' : 'dark';
}
