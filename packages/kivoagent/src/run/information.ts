// How much a text can tell somebody who has agreed with its writer on what words, signs and capitals stand for.
import { readable, wordsOf } from './words.ts';

export const date = /^(19|20)\d\d(-\d\d-\d\d)?$/;

/** Whoever reads a word can know it from a list, and learns no more than its place in there. */
export const listedWordBits = 10;
const letterBits = 5;
const digitBits = 3.5;
const dateBits = 15;
const otherLetterBits = 14;

/** In bits. `listedBits` knows what a word tells that stands in such a list. */
export function informationIn(
  text: string,
  listedBits: (word: string) => number | undefined,
): number {
  const words = wordsOf(text);
  const signs = readable(text).replace(/[\p{L}\p{M}\p{N}\s]+/gu, '');
  // One sign stands between two words, and a few at the start.
  const otherSigns = Math.max(0, Buffer.byteLength(signs) - words.length - 3);
  const innerCapitals = text.match(/\p{Ll}(?=\p{Lu})/gu) ?? [];
  return words.reduce(
    (sum, word) => sum + Math.min(listedBits(word) ?? Number.POSITIVE_INFINITY, bitsOfWord(word)),
    letterBits * (otherSigns + innerCapitals.length),
  );
}

function bitsOfWord(word: string): number {
  if (date.test(word)) return dateBits;
  // Hardly a word or an amount.
  if (word.length > (/\d/.test(word) ? 6 : 20)) return Number.POSITIVE_INFINITY;
  const bitsOf = (letter: string) =>
    /\d/.test(letter) ? digitBits : /[a-z]/.test(letter) ? letterBits : otherLetterBits;
  return [...word].reduce((sum, letter) => sum + bitsOf(letter), 0);
}

/** What a text says beyond the earlier one that begins most like it. */
export function withoutKnownStart(text: string, earlier: readonly string[]): string {
  const lengthOfStart = (other: string) => {
    let end = 0;
    while (end < text.length && other[end] === text[end]) end++;
    // A word counts as a whole.
    while (end < text.length && /[\p{L}\p{M}\p{N}]/u.test(text[end - 1] ?? '')) end--;
    return end;
  };
  return text.slice(Math.max(0, ...earlier.map(lengthOfStart)));
}
