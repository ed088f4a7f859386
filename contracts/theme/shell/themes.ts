// The four themes. Views notice a change of theme by identity, so these objects are never copied.
import {
  getIosSemanticColors,
  IOS_DARK_COLORS,
  IOS_LIGHT_COLORS,
  THEME_ACCENT,
  THEME_ACCENT_LIGHT,
  THEME_USER_BUBBLE_DARK,
  THEME_USER_BUBBLE_LIGHT,
  THEME_USER_BUBBLE_TEXT,
} from '../colors.ts';
import type { DesktopTheme, ShellTheme, ThemeMode } from './desktop-theme.ts';

const dark = IOS_DARK_COLORS;
const light = IOS_LIGHT_COLORS;

export const DARK: DesktopTheme = {
  ...commonFields(true),
  name: 'Dark',
  isDark: true,
  statusRunning: '#22D3EE',
  statusWaiting: '#F97316',
  statusError: '#FF453A',
  statusDone: '#34C759',
  statusWarn: '#FFD60A',
  cardBg: dark.bgElevated,
  bdrSubtle: 'rgba(84,84,88,0.20)',
  interactiveBg: dark.fill,
  inputBdr: dark.separatorSubtle,
  toggleOn: THEME_ACCENT,
  toggleKnob: '#0d0d18',
  tintDefault: { bg: dark.bgElevated, bdr: dark.separatorSubtle },
  tintUrgent: { bg: 'rgba(249,115,22,0.07)', bdr: 'rgba(249,115,22,0.24)' },
  tintSuccess: { bg: 'rgba(52,199,89,0.07)', bdr: 'rgba(52,199,89,0.24)' },
  tintWarning: { bg: 'rgba(255,214,10,0.06)', bdr: 'rgba(255,214,10,0.22)' },
  tintError: { bg: 'rgba(255,69,58,0.07)', bdr: 'rgba(255,69,58,0.22)' },
  bubbleOut: { bg: THEME_USER_BUBBLE_DARK, fg: THEME_USER_BUBBLE_TEXT },
  bubbleIn: { bg: dark.bgElevated, fg: dark.textPrimary },
  btnGhost: dark.fill,
  sidebarBg: dark.bgGrouped,
  sidebarTxtMuted: dark.textTertiary,
  titleBarBg: dark.bgGrouped,
  panelBg: dark.bgPage,
  detailBg: dark.bgPanel,
  shadowSm: '0 2px 16px rgba(0,0,0,0.5)',
  shadowMd: '0 8px 40px rgba(0,0,0,0.7)',
};

export const MIDNIGHT: DesktopTheme = {
  ...DARK,
  name: 'Midnight',
  cardBg: dark.bgPanel,
  toggleKnob: '#09090b',
};

export const SHADCN_DARK: DesktopTheme = {
  ...DARK,
  name: 'shadcn',
  statusRunning: '#22C55E',
  statusWaiting: '#FB8C00',
  statusDone: '#22C55E',
  statusWarn: '#FDE047',
  toggleKnob: '#101014',
  tintUrgent: { bg: 'hsla(33, 97%, 49%, 0.10)', bdr: 'hsla(33, 97%, 49%, 0.25)' },
  tintSuccess: { bg: 'hsla(142, 71%, 45%, 0.10)', bdr: 'hsla(142, 71%, 45%, 0.25)' },
  tintWarning: { bg: 'hsla(54, 98%, 63%, 0.10)', bdr: 'hsla(54, 98%, 63%, 0.25)' },
  tintError: { bg: 'hsla(0, 100%, 62%, 0.12)', bdr: 'hsla(0, 100%, 62%, 0.25)' },
  btnGhost: 'transparent',
  shadowSm:
    '0 1px 3px hsla(220,30%,4%,0.55), 0 1px 2px hsla(220,25%,3%,0.35), inset 0 1px 0 hsla(220,20%,100%,0.04)',
  shadowMd:
    '0 4px 16px hsla(220,30%,4%,0.65), 0 2px 6px hsla(220,25%,3%,0.45), inset 0 1px 0 hsla(220,20%,100%,0.05)',
};

export const LIGHT: DesktopTheme = {
  ...commonFields(false),
  name: 'Light',
  isDark: false,
  statusRunning: '#007AFF',
  statusWaiting: '#FF9500',
  statusError: '#FF3B30',
  statusDone: '#34C759',
  statusWarn: '#FF9500',
  cardBg: light.bgPanel,
  bdrSubtle: 'rgba(60,60,67,0.08)',
  interactiveBg: 'transparent',
  inputBdr: light.separator,
  toggleOn: THEME_ACCENT_LIGHT,
  toggleKnob: '#FFFFFF',
  tintDefault: { bg: light.bgSecondary, bdr: light.separatorSubtle },
  tintUrgent: { bg: '#FFF8F0', bdr: 'rgba(255,149,0,0.35)' },
  tintSuccess: { bg: '#F0FFF4', bdr: 'rgba(52,199,89,0.35)' },
  tintWarning: { bg: '#FFFDF0', bdr: 'rgba(255,149,0,0.30)' },
  tintError: { bg: '#FFF5F5', bdr: 'rgba(255,59,48,0.35)' },
  bubbleOut: { bg: THEME_USER_BUBBLE_LIGHT, fg: THEME_USER_BUBBLE_TEXT },
  bubbleIn: { bg: '#E9E9EB', fg: light.textPrimary },
  btnGhost: light.fill,
  sidebarBg: light.bgPage,
  sidebarTxtMuted: light.textSecondary,
  titleBarBg: light.bgPanel,
  panelBg: light.bgPanel,
  detailBg: light.bgPage,
  shadowSm: '0 1px 4px rgba(60,60,67,0.10), 0 0 0 1px rgba(60,60,67,0.04)',
  shadowMd: '0 8px 32px rgba(60,60,67,0.14), 0 0 0 1px rgba(60,60,67,0.05)',
};

export function resolveTheme(shell: ShellTheme, mode: ThemeMode): DesktopTheme {
  if (shell === 'midnight') return MIDNIGHT;
  if (mode === 'light') return LIGHT;
  return shell === 'shadcn' ? SHADCN_DARK : DARK;
}

/** The fields that every theme takes from the colour set of its mode in the same way. */
function commonFields(isDark: boolean) {
  const colors = getIosSemanticColors(isDark);
  return {
    txtPrimary: colors.textPrimary,
    txtSecondary: colors.textSecondary,
    txtTertiary: colors.textTertiary,
    txtDisabled: colors.textDisabled,
    txtLabel: colors.textTertiary,
    bgRaised: colors.bgElevated,
    cardBorder: colors.separatorSubtle,
    bdrStrong: colors.separator,
    bdrMid: colors.separatorSubtle,
    interactiveBdr: colors.separatorSubtle,
    interactiveFg: colors.textPrimary,
    interactiveHover: colors.fillHover,
    interactiveActive: colors.fillActive,
    inputBg: colors.bgInput,
    toggleOff: colors.fill,
    btnGhostBdr: colors.separatorSubtle,
    btnGhostTxt: colors.textSecondary,
    divider: colors.separatorSubtle,
    sidebarHover: colors.fillHover,
    sidebarActive: colors.fillActive,
    sidebarBorder: colors.separatorSubtle,
    sidebarTxt: colors.textPrimary,
    titleBarBorder: colors.separatorSubtle,
    panelBorder: colors.separatorSubtle,
  };
}
