// Colours of the window chrome: title strip, menus and message boxes.
import type { Theme } from '@kivostrell/desktop-runtime/interface';
import { getIosSemanticColors } from '../../contracts/theme/colors.ts';
import { getDesktop } from '../core/desktop.ts';
import { readWindowState } from './window-state.ts';

let mode: Theme['mode'] | undefined;

/** Starts as the last saved theme, so that the first frame has the right colours. */
export function getThemeMode(): Theme['mode'] {
  mode ??= readWindowState()?.theme ?? 'dark';
  return mode;
}

export function setWindowTheme(chosen: Theme['mode']): void {
  if (chosen === mode) return;
  mode = chosen === 'light' ? 'light' : 'dark';
  getDesktop().setTheme(getWindowTheme());
}

export function getWindowTheme(): Required<Theme> {
  const isDark = getThemeMode() === 'dark';
  const colors = getIosSemanticColors(isDark);
  return {
    mode: getThemeMode(),
    surface: isDark ? colors.bgGrouped : colors.bgPanel,
    raisedSurface: colors.bgElevated,
    border: colors.separator,
    text: colors.textPrimary,
    mutedText: colors.textSecondary,
    accent: colors.accent,
    accentText: isDark ? colors.bgPage : colors.bgPanel,
  };
}
