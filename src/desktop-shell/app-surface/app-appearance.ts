// Hands the shell's theme and language to the pages of apps.
import { useEffect } from 'react';
import type { AppThemeData } from '../../../contracts/ipc/app-view.ts';
import { toEngineLocale } from '../../../contracts/locales.ts';
import { type DesktopTheme, THEME_ACCENT } from '../../../contracts/theme/shell/index.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { appViewAPI } from '../../hooks/app-view-api.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';

const LOCALE_CHANGED_EVENT = 'system.localeChanged';

function buildThemePayload(theme: DesktopTheme): AppThemeData {
  const { txtPrimary, txtSecondary, txtTertiary } = theme;
  const { statusDone, statusError, statusRunning, statusWarn } = theme;
  return {
    mode: theme.isDark ? 'dark' : 'light',
    bgPage: theme.panelBg,
    bgBase: theme.bgRaised,
    bgRaised: theme.bgRaised,
    txtPrimary,
    txtSecondary,
    txtTertiary,
    agent: THEME_ACCENT,
    statusDone,
    statusError,
    statusRunning,
    statusWarn,
    accent: THEME_ACCENT,
  };
}

export function currentAppearance() {
  const { theme, locale } = useUIStore.getState();
  return { theme: buildThemePayload(theme), locale: toEngineLocale(locale) };
}

/** For a view that has just loaded, and may have missed a broadcast. */
export function sendAppearance(appId: string): void {
  const { theme, locale } = currentAppearance();
  appViewAPI.sendTheme(appId, theme).catch(() => {});
  appViewAPI.sendEvent(appId, LOCALE_CHANGED_EVENT, locale).catch(() => {});
}

export function useAppearanceBroadcast(): void {
  const theme = useUIStore((state) => state.theme);
  const locale = useUIStore((state) => state.locale);
  useEffect(() => {
    desktopAPI()
      ?.appViewBroadcastTheme?.(buildThemePayload(theme))
      .catch(() => {});
  }, [theme]);
  useEffect(() => {
    desktopAPI()
      ?.appViewBroadcastEvent?.(LOCALE_CHANGED_EVENT, toEngineLocale(locale))
      .catch(() => {});
  }, [locale]);
}
