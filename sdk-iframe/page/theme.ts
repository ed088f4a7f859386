import { DARK, generateShellThemeVars, LIGHT } from '../../contracts/theme/shell/index.ts';

const sheet = new CSSStyleSheet();
document.adoptedStyleSheets.push(sheet);

/** Gives the page the shell's theme variables. Anything but "dark" and "light" is ignored. */
export function applyTheme(mode: unknown): void {
  if (mode !== 'dark' && mode !== 'light') return;
  document.documentElement.dataset.theme = mode;
  sheet.replaceSync(generateShellThemeVars(mode === 'dark' ? DARK : LIGHT));
}
