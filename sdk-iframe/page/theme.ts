import { DARK, generateShellThemeVars, LIGHT } from '../../contracts/theme/shell/index.ts';

const sheet = new CSSStyleSheet();
document.adoptedStyleSheets.push(sheet);

/** Gives the page the shell's theme variables. */
export function applyTheme(mode: 'dark' | 'light'): void {
  sheet.replaceSync(generateShellThemeVars(mode === 'dark' ? DARK : LIGHT));
}
