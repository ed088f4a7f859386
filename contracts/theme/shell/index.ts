export * from '../colors.ts';
export type * from './desktop-theme.ts';
export { generateShellThemeVars } from './shell-theme-vars.ts';
export { DARK, LIGHT, MIDNIGHT, resolveTheme, SHADCN_DARK } from './themes.ts';
