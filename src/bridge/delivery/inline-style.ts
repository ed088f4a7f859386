/** Splits at a separator, except inside quotes and brackets, as in `url(data:…;base64,…)`. */
export function splitCss(text: string, separator: ';' | ','): string[] {
  const pieces: string[] = [];
  let [start, depth, quote] = [0, 0, ''];
  for (let at = 0; at < text.length; at++) {
    const character = text.charAt(at);
    if (character === '\\') at++;
    else if (quote) quote = character === quote ? '' : quote;
    else if (character === '"' || character === "'") quote = character;
    else if ('([{'.includes(character)) depth++;
    else if (')]}'.includes(character)) depth = Math.max(depth - 1, 0);
    else if (character === separator && depth === 0) {
      pieces.push(text.slice(start, at));
      start = at + 1;
    }
  }
  return [...pieces, text.slice(start)].map((piece) => piece.trim()).filter(Boolean);
}

/** The new declaration goes last; the others keep their order and spelling. */
export function setInlineStyleProperty(
  element: Pick<Element, 'getAttribute' | 'setAttribute'>,
  property: string,
  value: string,
): void {
  const name = property.toLowerCase();
  const others = splitCss(element.getAttribute('style') ?? '', ';').filter(
    (declaration) => /^([^:]+):/.exec(declaration)?.[1]?.trim().toLowerCase() !== name,
  );
  element.setAttribute('style', `${[...others, `${name}: ${value}`].join('; ')};`);
}
