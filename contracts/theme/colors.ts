// The base colours of all themes, shared by the shell's pages and the main process.

/** CSS colours; the keys ending in `Rgb` hold a triple to place inside `rgba(…, alpha)`. */
export interface IosSemanticColors {
  readonly bgPage: string;
  readonly bgPanel: string;
  readonly bgElevated: string;
  readonly bgGrouped: string;
  readonly bgSecondary: string;
  readonly bgInput: string;
  readonly textPrimary: string;
  readonly textSecondary: string;
  readonly textTertiary: string;
  readonly textPlaceholder: string;
  readonly textDisabled: string;
  readonly separator: string;
  readonly separatorSubtle: string;
  readonly fill: string;
  readonly fillHover: string;
  readonly fillActive: string;
  readonly accent: string;
  readonly accentText: string;
  readonly accentRgb: string;
  readonly userBubble: string;
  readonly userBubbleRgb: string;
  readonly userBubbleText: string;
}

export const IOS_LIGHT_COLORS: IosSemanticColors = {
  bgPage: '#F2F2F7',
  bgPanel: '#FFFFFF',
  bgElevated: '#FFFFFF',
  bgGrouped: '#F2F2F7',
  bgSecondary: '#F9F9FB',
  bgInput: '#FFFFFF',
  textPrimary: '#1C1C1E',
  textSecondary: '#636366',
  textTertiary: '#8E8E93',
  textPlaceholder: 'rgba(60,60,67,0.38)',
  textDisabled: 'rgba(60,60,67,0.28)',
  separator: 'rgba(60,60,67,0.18)',
  separatorSubtle: 'rgba(60,60,67,0.12)',
  fill: 'rgba(120,120,128,0.12)',
  fillHover: 'rgba(120,120,128,0.16)',
  fillActive: 'rgba(120,120,128,0.20)',
  accent: '#008932',
  accentText: '#008932',
  accentRgb: '0,137,50',
  userBubble: '#34C759',
  userBubbleRgb: '52,199,89',
  userBubbleText: '#FFFFFF',
};

export const IOS_DARK_COLORS: IosSemanticColors = {
  bgPage: '#000000',
  bgPanel: '#111114',
  bgElevated: '#1C1C1E',
  bgGrouped: '#08080C',
  bgSecondary: '#151519',
  bgInput: '#1C1C1E',
  textPrimary: '#F2F2F7',
  textSecondary: '#AEAEB2',
  textTertiary: '#8E8E93',
  textPlaceholder: 'rgba(235,235,245,0.30)',
  textDisabled: 'rgba(235,235,245,0.22)',
  separator: 'rgba(84,84,88,0.45)',
  separatorSubtle: 'rgba(84,84,88,0.28)',
  fill: 'rgba(120,120,128,0.24)',
  fillHover: 'rgba(120,120,128,0.30)',
  fillActive: 'rgba(120,120,128,0.36)',
  accent: '#30D158',
  accentText: '#30D158',
  accentRgb: '48,209,88',
  userBubble: '#30D158',
  userBubbleRgb: '48,209,88',
  userBubbleText: '#FFFFFF',
};

export const getIosSemanticColors = (isDark: boolean): IosSemanticColors =>
  isDark ? IOS_DARK_COLORS : IOS_LIGHT_COLORS;

export const THEME_ACCENT_LIGHT = IOS_LIGHT_COLORS.accent;
export const THEME_ACCENT_LIGHT_TEXT = IOS_LIGHT_COLORS.accentText;
export const THEME_ACCENT_LIGHT_RGB = IOS_LIGHT_COLORS.accentRgb;
export const THEME_ACCENT_DARK = IOS_DARK_COLORS.accent;
export const THEME_ACCENT_DARK_TEXT = IOS_DARK_COLORS.accentText;
export const THEME_ACCENT_DARK_RGB = IOS_DARK_COLORS.accentRgb;
export const THEME_USER_BUBBLE_LIGHT = IOS_LIGHT_COLORS.userBubble;
export const THEME_USER_BUBBLE_LIGHT_RGB = IOS_LIGHT_COLORS.userBubbleRgb;
export const THEME_USER_BUBBLE_DARK = IOS_DARK_COLORS.userBubble;
export const THEME_USER_BUBBLE_DARK_RGB = IOS_DARK_COLORS.userBubbleRgb;

// The names without a mode are the dark forms; they do not follow the theme.
export const THEME_ACCENT = THEME_ACCENT_DARK;
export const THEME_ACCENT_TEXT = THEME_ACCENT_DARK_TEXT;
export const THEME_ACCENT_RGB = THEME_ACCENT_DARK_RGB;
export const THEME_USER_BUBBLE = THEME_USER_BUBBLE_DARK;
export const THEME_USER_BUBBLE_RGB = THEME_USER_BUBBLE_DARK_RGB;
export const THEME_USER_BUBBLE_TEXT = IOS_DARK_COLORS.userBubbleText;
/** Destructive actions, in both modes. */
export const THEME_DANGER = '#EF4444';

// These follow the theme wherever the shell defines its properties.
export const THEME_ACCENT_CSS_VAR = `var(--kivo-accent, ${THEME_ACCENT})`;
export const THEME_ACCENT_TEXT_CSS_VAR = `var(--kivo-primary-text, ${THEME_ACCENT_TEXT})`;
export const THEME_ACCENT_RGB_CSS_VAR = `var(--kivo-accent-rgb, ${THEME_ACCENT_RGB})`;
export const THEME_USER_BUBBLE_CSS_VAR = `var(--kivo-user-bubble-bg, ${THEME_USER_BUBBLE})`;
export const THEME_USER_BUBBLE_TEXT_CSS_VAR = `var(--kivo-user-bubble-fg, ${THEME_USER_BUBBLE_TEXT})`;
export const THEME_USER_BUBBLE_RGB_CSS_VAR = `var(--kivo-user-bubble-rgb, ${THEME_USER_BUBBLE_RGB})`;

export const getThemeAccent = (isDark: boolean) => getIosSemanticColors(isDark).accent;
export const getThemeAccentText = (isDark: boolean) => getIosSemanticColors(isDark).accentText;
export const getThemeAccentRgb = (isDark: boolean) => getIosSemanticColors(isDark).accentRgb;
export const getThemeUserBubble = (isDark: boolean) => getIosSemanticColors(isDark).userBubble;
export const getThemeUserBubbleRgb = (isDark: boolean) =>
  getIosSemanticColors(isDark).userBubbleRgb;

/** The dark accent with an alpha, for effects of a fixed colour. */
export const accentRgb = (alpha: number) => `rgba(${THEME_ACCENT_RGB},${alpha})`;
/** The theme's own accent with an alpha. */
export const accentRgbVar = (alpha: number) => `rgba(${THEME_ACCENT_RGB_CSS_VAR},${alpha})`;
