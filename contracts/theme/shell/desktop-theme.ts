/** Fill and border of a tinted callout. */
export interface Tint {
  readonly bg: string;
  readonly bdr: string;
}

export interface Bubble {
  readonly bg: string;
  readonly fg: string;
}

/** The tokens that rendered content needs. Apart from `name`, all strings are CSS values. */
export interface RenderTheme {
  readonly name: string;
  readonly isDark: boolean;
  readonly txtPrimary: string;
  readonly txtSecondary: string;
  readonly txtTertiary: string;
  /** Also the colour of placeholders. */
  readonly txtDisabled: string;
  readonly txtLabel: string;
  readonly statusRunning: string;
  readonly statusWaiting: string;
  readonly statusError: string;
  readonly statusDone: string;
  readonly statusWarn: string;
  readonly bgRaised: string;
  readonly cardBg: string;
  readonly cardBorder: string;
  readonly bdrStrong: string;
  readonly bdrMid: string;
  readonly bdrSubtle: string;
  readonly interactiveBg: string;
  readonly interactiveBdr: string;
  readonly interactiveFg: string;
  readonly interactiveHover: string;
  readonly interactiveActive: string;
  readonly inputBg: string;
  readonly inputBdr: string;
  readonly toggleOff: string;
  readonly toggleOn: string;
  readonly toggleKnob: string;
  readonly tintDefault: Tint;
  readonly tintUrgent: Tint;
  readonly tintSuccess: Tint;
  readonly tintWarning: Tint;
  readonly tintError: Tint;
  readonly bubbleOut: Bubble;
  readonly bubbleIn: Bubble;
  readonly btnGhost: string;
  readonly btnGhostBdr: string;
  readonly btnGhostTxt: string;
  readonly divider: string;
}

/** All of the shell's tokens. */
export interface DesktopTheme extends RenderTheme {
  readonly sidebarBg: string;
  readonly sidebarHover: string;
  readonly sidebarActive: string;
  readonly sidebarBorder: string;
  readonly sidebarTxt: string;
  readonly sidebarTxtMuted: string;
  readonly titleBarBg: string;
  readonly titleBarBorder: string;
  /** Also the window's background. */
  readonly panelBg: string;
  readonly panelBorder: string;
  readonly detailBg: string;
  readonly shadowSm: string;
  readonly shadowMd: string;
}

export type ThemeMode = 'dark' | 'light';
export type ShellTheme = 'default' | 'shadcn' | 'planc' | 'midnight';
