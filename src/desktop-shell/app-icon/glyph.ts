// Prepares a manifest's `icon_svg` for an app tile: unwrapped, measured and painted white. The
// result is still untrusted; `sanitizeSvg` comes last.

const GLYPH_COLOR = '#FFFFFF';
/** Far above any real glyph. It bounds the time that the patterns below can take. */
const MAX_MARKUP_LENGTH = 100_000;

const outerSvg = /^<svg\b([^>]*)>([\s\S]*)<\/svg\s*>$/i;
const inheritedAttribute =
  /(?<=\s)(?:fill|stroke|stroke-(?:width|linecap|linejoin|miterlimit)|(?:fill|clip)-rule)\s*=\s*(?:"[^"]*"|'[^']*')/gi;
const shapeTag = /<(path|circle|rect|ellipse|line|polyline|polygon)\b([^<>]*)>/gi;
const unpainted = /^\s*(?:none|transparent|url\()/i;
/** Rotations, dashes, opacities and colours hold numbers too, but say nothing about the size. */
const geometry =
  /\s(?:d|points|[xy][12]?|c[xy]|r[xy]?|width|height)\s*=\s*(?:"([^"]*)"|'([^']*)')/gi;
/** The sizes that icons are usually drawn for. */
const usualSides = [24, 32, 40, 48, 64, 100, 128, 200, 256, 512, 1024];

interface Glyph {
  markup: string;
  viewBox: string;
}

export function prepareGlyph(iconSvg: string): Glyph {
  const { markup, viewBox } = unwrap(iconSvg.length > MAX_MARKUP_LENGTH ? '' : iconSvg);
  const side = viewBox ? 0 : measure(markup);
  return { markup: outlineUnpainted(recolor(markup)), viewBox: viewBox ?? `0 0 ${side} ${side}` };
}

function unwrap(iconSvg: string): { markup: string; viewBox?: string | undefined } {
  // An icon file may start with an XML declaration or a comment.
  const markup = iconSvg.replace(/^(?:\s*(?:<\?[^>]*>|<!--[^>]*>|<!DOCTYPE[^>]*>))+/i, '').trim();
  const [, attributes = '', content] = outerSvg.exec(markup) ?? [];
  if (content === undefined) return { markup };
  const inherited = attributes.match(inheritedAttribute);
  return {
    markup: inherited ? `<g ${inherited.join(' ')}>${content.trim()}</g>` : content.trim(),
    viewBox: readViewBox(attributes),
  };
}

/** Undefined unless the outer element says for which area it was drawn. */
function readViewBox(attributes: string): string | undefined {
  const read = (name: string) =>
    new RegExp(`\\s${name}\\s*=\\s*["']([^"']*)`, 'i').exec(attributes)?.[1]?.trim() ?? '';
  const sides = [read('width'), read('height')].map((side) => side.replace(/px$/, ''));
  const given = read('viewBox') || `0 0 ${sides.join(' ')}`;
  const numbers = given.split(/[\s,]+/).map((text) => (text === '' ? Number.NaN : Number(text)));
  const [, , width = 0, height = 0] = numbers;
  const isArea = numbers.length === 4 && numbers.every(Number.isFinite) && width > 0 && height > 0;
  return isArea ? numbers.join(' ') : undefined;
}

function measure(markup: string): number {
  const values = [...markup.matchAll(geometry)].map(([, one, other]) => one ?? other);
  const numbers = values.join(' ').match(/\d*\.\d+|\d+/g) ?? [];
  const largest = numbers.reduce((max, text) => Math.max(max, Number(text)), 0);
  return usualSides.find((side) => largest <= side) ?? Math.ceil(largest);
}

function recolor(markup: string): string {
  return markup
    .replaceAll('currentColor', GLYPH_COLOR)
    .replace(/(?<=\s)(fill|stroke)\s*=\s*(?:"([^"]*)"|'([^']*)')/gi, (whole, name, one, other) =>
      unpainted.test(one ?? other) ? whole : `${name}="${GLYPH_COLOR}"`,
    )
    .replace(/(?<![\w-])(fill|stroke)\s*:([^;"'}]*)/gi, (whole, name, value) =>
      unpainted.test(value) ? whole : `${name}:${GLYPH_COLOR}`,
    );
}

/** A shape without a fill would be painted black. */
function outlineUnpainted(markup: string): string {
  return markup.replace(shapeTag, (whole, tag, attributes) => {
    if (/\sfill\s*=/i.test(attributes)) return whole;
    const stroke = /\sstroke\s*=/i.test(attributes) ? '' : ` stroke="${GLYPH_COLOR}"`;
    return `<${tag} fill="none"${stroke}${attributes}>`;
  });
}
