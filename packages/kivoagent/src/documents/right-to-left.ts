// Puts right-to-left text of a page in the order in which it is read.

export const rightToLeft = /[\p{Script=Hebrew}\p{Script=Arabic}]/u;

const allRightToLeft = /[\p{Script=Hebrew}\p{Script=Arabic}]/gu;
/**
 * In Arabic, the parts of a number that hyphens join stand from right to left, as signs do. Arabic digits
 * have signs of their own for thousands and decimals.
 */
const arabicNumber = /(\p{Nd}+(?:[.,:/٬٫،]\p{Nd}+)*)/u;
const hebrewNumber = /([-+%$€£₪]?\p{Nd}+(?:[-+.,:/]\p{Nd}+)*[%$€£₪]?)/u;

const countForeign = (text: string) =>
  text.replace(allRightToLeft, '').match(/\p{L}/gu)?.length ?? 0;

export const isMostlyRightToLeft = (text: string): boolean =>
  (text.match(allRightToLeft)?.length ?? 0) >= countForeign(text);

/**
 * `fromLeft` has the pieces of a line as they stand, each in reading order in itself. Words of the
 * other direction, as in "גר ב-Herzl Street 12", keep their own order. A line with both goes in the page's
 * direction: an address of the web can have more letters than the sentence around it.
 */
export function toReadingOrder(fromLeft: string[], isPageFromRight: boolean): string {
  const text = fromLeft.join('');
  const fromRight = isPageFromRight || countForeign(text) === 0;
  const pieces = splitSigns(
    fromLeft,
    /\p{Script=Arabic}/u.test(text) ? arabicNumber : hebrewNumber,
  );
  if (fromRight) pieces.reverse();

  const ordered: string[] = [];
  let foreign: string[] = [];
  let signs: string[] = [];
  const endForeign = () => {
    ordered.push(...foreign.reverse(), ...(fromRight ? signs.map(mirror) : signs));
    foreign = [];
    signs = [];
  };
  for (const piece of pieces) {
    if (!/\p{L}/u.test(piece)) {
      signs.push(piece);
    } else if (rightToLeft.test(piece) === fromRight) {
      endForeign();
      ordered.push(piece);
    } else {
      // A number beside foreign words belongs to them, as in an address.
      const number = fromRight ? signs.findIndex((sign) => /\p{Nd}/u.test(sign)) : -1;
      const inner = foreign.length ? signs : number < 0 ? [] : signs.splice(number);
      if (!foreign.length) endForeign();
      foreign.push(...(fromRight ? inner : inner.map(mirror)), piece);
      signs = [];
    }
  }
  endForeign();
  // Letters can be given in the shape that they have within a word.
  return ordered
    .join('')
    .replace(/[\ufb1d-\ufdff\ufe70-\ufefc]/g, (letter) => letter.normalize('NFKC'));
}

/** A number is one piece, and every sign between the words another. */
function splitSigns(pieces: string[], number: RegExp): string[] {
  const split: string[] = [];
  let signs = '';
  const endSigns = () => {
    split.push(...signs.split(number).flatMap((part, at) => (at % 2 ? part : Array.from(part))));
    signs = '';
  };
  for (const piece of pieces) {
    if (/\p{L}/u.test(piece)) {
      endSigns();
      split.push(piece);
    } else signs += piece;
  }
  endSigns();
  return split;
}

const brackets = '()[]{}<>«»';
/** An opening bracket looks like a closing one there. */
const mirror = (sign: string): string => brackets[brackets.indexOf(sign) ^ 1] ?? sign;
