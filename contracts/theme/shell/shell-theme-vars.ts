import {
  getThemeAccent,
  getThemeAccentRgb,
  getThemeAccentText,
  getThemeUserBubble,
  getThemeUserBubbleRgb,
  THEME_DANGER,
  THEME_USER_BUBBLE_TEXT,
} from '../colors.ts';
import type { DesktopTheme } from './desktop-theme.ts';

/** A stylesheet that exposes the theme to CSS: every token as `--kivo-…`, plus generic role names. */
export function generateShellThemeVars(theme: DesktopTheme): string {
  const properties: Record<string, string> = {
    ...tokenProperties(theme),
    '--kivo-accent': getThemeAccent(theme.isDark),
    '--kivo-accent-rgb': getThemeAccentRgb(theme.isDark),
    '--kivo-primary-text': getThemeAccentText(theme.isDark),
    '--kivo-user-bubble-bg': getThemeUserBubble(theme.isDark),
    '--kivo-user-bubble-fg': THEME_USER_BUBBLE_TEXT,
    '--kivo-user-bubble-rgb': getThemeUserBubbleRgb(theme.isDark),
    '--kivo-danger': THEME_DANGER,
    '--background': theme.panelBg,
    '--foreground': theme.txtPrimary,
    '--card': theme.cardBg,
    '--popover': theme.bgRaised,
    '--muted': theme.toggleOff,
    '--muted-foreground': theme.txtSecondary,
    '--accent': getThemeAccent(theme.isDark),
    '--border': theme.bdrMid,
    '--input': theme.inputBdr,
  };
  const lines = Object.entries(properties).map(([name, value]) => `  ${name}: ${value};`);
  return `:root {\n  color-scheme: ${theme.isDark ? 'dark' : 'light'};\n${lines.join('\n')}\n}\n`;
}

/** `txtPrimary` becomes `--kivo-txt-primary`; a pair gives one property for each half. */
function tokenProperties(theme: DesktopTheme): Record<string, string> {
  const properties: Record<string, string> = {};
  for (const [field, value] of Object.entries(theme)) {
    if (field === 'name' || field === 'isDark') continue;
    const name = `--kivo-${field.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`;
    if (typeof value === 'string') properties[name] = value;
    else
      for (const [half, color] of Object.entries(value)) properties[`${name}-${half}`] = `${color}`;
  }
  return properties;
}
