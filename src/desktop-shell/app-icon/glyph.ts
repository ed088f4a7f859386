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
/** Digits that are no coordinates: colours, id references and namespace addresses. */
const notGeometry =
  /#[\w-]+|(?:rgb|hsl)a?\([^()]*\)|\s(?:id|class|xmlns[\w:]*)\s*=\s*(?:"[^"]*"|'[^']*')/gi;

interface Glyph {
  markup: string;
  /** The side of the square view box. */
  side: number;
}

export function prepareGlyph(iconSvg: string): Glyph {
  const markup = iconSvg.length > MAX_MARKUP_LENGTH ? '' : unwrap(iconSvg);
  return { markup: outlineUnpainted(recolor(markup)), side: measure(markup) };
}

function unwrap(iconSvg: string): string {
  // An icon file may start with an XML declaration or a comment.
  const markup = iconSvg.replace(/^(?:\s*(?:<\?[^>]*>|<!--[^>]*>|<!DOCTYPE[^>]*>))+/i, '').trim();
  const [, attributes = '', content] = outerSvg.exec(markup) ?? [];
  if (content === undefined) return markup;
  const inherited = attributes.match(inheritedAttribute);
  return inherited ? `<g ${inherited.join(' ')}>${content.trim()}</g>` : content.trim();
}

function measure(markup: string): number {
  const numbers = markup.replace(notGeometry, '').match(/\d*\.\d+|\d+/g) ?? [];
  const largest = numbers.reduce((max, text) => Math.max(max, Number(text)), 0);
  return [24, 32, 40, 64].find((side) => largest <= side) ?? Math.ceil(largest);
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
