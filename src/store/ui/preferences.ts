// Preferences of the shell in its local storage. Each is read once, when the store is created; a
// failed read gives the default and a failed write is skipped.
import type { Locale } from '../../texts/translations.ts';
import type { ShellTheme, ThemeMode } from '../../tokens/index.ts';

export type OnboardingPhase = 'setup' | 'first-create' | 'working';

export const LOCALE_STORAGE_KEY = 'kivostrell-locale';
export const SHELL_THEME_KEY = 'kivo-shell-theme';
export const THEME_MODE_KEY = 'kivo-theme-mode';
export const ONBOARDING_KEY = 'kivostrell-onboarding-phase';
export const PRIVACY_ACCEPTED_KEY = 'kivostrell-privacy-accepted';
export const DISCLAIMER_KEY = 'kivostrell-marketplace-disclaimer-accepted';

const VALID_SHELL_THEMES: readonly string[] = ['shadcn', 'planc', 'midnight'];

export function readPreference(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function writePreference(key: string, value: string | null): void {
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  } catch {
    // The store still changes in memory.
  }
}

export function loadLocale(): Locale {
  const stored = readPreference(LOCALE_STORAGE_KEY);
  if (stored === 'en' || stored === 'zh') return stored;
  const { languages = [], language } = globalThis.navigator ?? {};
  const known = [...languages, language].filter(Boolean);
  if (known.length === 0) return 'en';
  const locale = known.some((tag) => /^zh([-_]|$)/i.test(tag ?? '')) ? 'zh' : 'en';
  writePreference(LOCALE_STORAGE_KEY, locale);
  return locale;
}

export function loadShellTheme(): ShellTheme {
  const search = globalThis.location?.search ?? '';
  const asked = new URLSearchParams(search).get('shell_theme') ?? '';
  if (VALID_SHELL_THEMES.includes(asked)) return asked as ShellTheme;
  const stored = readPreference(SHELL_THEME_KEY);
  // This layout holds until the next start only.
  if (stored === 'midnight') writePreference(SHELL_THEME_KEY, null);
  return stored === 'shadcn' || stored === 'planc' ? stored : 'default';
}

export function loadThemeMode(): ThemeMode {
  return readPreference(THEME_MODE_KEY) === 'light' ? 'light' : 'dark';
}

export function loadOnboardingPhase(): OnboardingPhase {
  const stored = readPreference(ONBOARDING_KEY);
  if (stored === 'setup' || stored === 'first-create') writePreference(ONBOARDING_KEY, 'working');
  return 'working';
}
