// The style elements that hosts put at the head of every app page, in this order: fonts, theme,
// toolkit, the app's own colour.
import { accentOf } from '../manifest/accent.ts';
import { interFonts } from './inter-fonts.ts';
import { DARK_THEME_TOKENS, LIGHT_THEME_TOKENS } from './tokens.ts';
import { toolkitStyles } from './toolkit-styles.ts';

const fontBlock = styleBlock(
  'kivo-inter-font',
  interFonts
    .map(
      ({ weight, woff2 }) =>
        `@font-face{font-family:"Inter";font-style:normal;font-weight:${weight};font-display:swap;` +
        `src:url("data:font/woff2;base64,${woff2}") format("woff2")}`,
    )
    .join('\n'),
);

const isOurs = (name: string) => name.startsWith('--kivo-');
const isCommon = (name: string) => !isOurs(name);

// Light is the default; the host selects a theme with a class on the root element. A page that says
// whether it is light or dark keeps to that, and to colours of its own with names such as `--accent`.
// One whose own background is light is marked by the host, and gets the text that suits it. Paper is light.
const dark = ':root.dark:where(:not([data-kivo-always-light]))';
const themeBlock = styleBlock(
  'kivo-theme',
  `:where(:root){color-scheme:light;${declarations(LIGHT_THEME_TOKENS, isCommon)}}
:root{${declarations(LIGHT_THEME_TOKENS, isOurs)}}
@media not print{:where(${dark}){color-scheme:dark;${declarations(DARK_THEME_TOKENS, isCommon)}}
${dark}{${declarations(DARK_THEME_TOKENS, isOurs)}}}`,
);

const toolkitBlock = styleBlock('kivo-toolkit', toolkitStyles);

export const generateFontStyleBlock = () => fontBlock;
export const generateThemeStyleBlock = () => themeBlock;
export const generateToolkitStyleBlock = () => toolkitBlock;

/** Apps that users create have their own colour from the start; all others follow the theme. */
export function generateAccentStyleBlock(manifest: { id?: unknown; color?: unknown }): string {
  const accent = String(manifest.id).startsWith('app.local.app-') && accentOf(manifest);
  return accent ? styleBlock('kivo-accent', `:root{--kivo-accent:${accent}}`) : '';
}

function styleBlock(id: string, styles: string): string {
  return `<style id="${id}">\n${styles}\n</style>`;
}

function declarations(
  tokens: Readonly<Record<string, string>>,
  isWanted: (name: string) => boolean,
): string {
  return Object.entries(tokens)
    .filter(([name]) => isWanted(name))
    .map(([name, value]) => `${name}:${value}`)
    .join(';');
}
